import { withoutHidden } from "../ddl/hiddenExpressions.ts";
import { hiddenCondition } from "../mssqlQueries.ts";
import { quotedName } from "../../language/sqlNames.ts";
import type { DatabaseSchema, Index, Options, SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { unseenObjects } from "./schemaReading.ts";

/** File groups and partition schemes, and the column that divides the rows. */
const places: ReadonlySet<string> = new Set(["on", "partitioned by"]);
/** Everything that only says how SQL Server stores a table or an index. */
const storage: ReadonlySet<string> = new Set([...places, "fillfactor", "pad_index", "data_compression"]);

const partOf = (options: Options, isWanted: (word: string) => boolean): Options =>
    Object.fromEntries(Object.entries(options).filter(([word]) => isWanted(word)));

const nameOf = ({ schema, name }: SchemaObject): string => JSON.stringify([schema, name]).toLowerCase();
const columnsOf = ({ role, parts }: Index): string => JSON.stringify([role, parts.map(({ column }) => column)]).toLowerCase();

/** The users' own types with the types on which they are based, if the other login may not see them. It only sees the latter in columns. */
const typesHiddenFrom = (other: DatabaseSchema, { objects }: DatabaseSchema): ReadonlyMap<string, string> =>
    new Map(
        other.options[unseenObjects]?.split(",").includes("type")
            ? objects.flatMap(({ schema, name, ...object }) =>
                  object.kind === "type" && object.body.form === "domain"
                      ? [[`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`, object.body.base]]
                      : [],
              )
            : [],
    );

/**
 * Returns the source's objects as if they were stored like the target's. Otherwise, a script made from a test server would rebuild whole
 * tables of a production server or move them to another file group, or name one that doesn't exist there. Expressions and types that
 * one of the logins can't see count as equal.
 */
export function withStorageOf(target: DatabaseSchema, source: DatabaseSchema): SchemaObject[] {
    const [hiddenHere, hiddenThere] = [typesHiddenFrom(target, source), typesHiddenFrom(source, target)];
    /** A column only has a collation of its own if it isn't that of its database. `mine` is that of the target's column. */
    const collationHere = (collate: string | undefined, mine: string | undefined): string | undefined =>
        collate === undefined
            ? mine === source.options.collate
                ? mine
                : undefined
            : collate === target.options.collate
              ? undefined
              : collate;
    const withTypesOf = (own: Table | undefined, table: Table): Table => ({
        ...table,
        columns: table.columns.map(({ options: { collate, ...options }, ...rest }) => {
            const mine = own?.columns.find(({ name }) => name === rest.name);
            const type = mine?.type;
            const collation = collationHere(collate, mine?.options.collate);
            const column = { ...rest, options: collation === undefined ? options : { collate: collation, ...options } };
            return type !== undefined && (hiddenHere.get(column.type) === type || hiddenThere.get(type) === column.type)
                ? { ...column, type }
                : column;
        }),
    });
    const owners = new Map(target.objects.flatMap((object) => ("indexes" in object ? [[nameOf(object), object] as const] : [])));
    const known = new Set([...owners.values()].flatMap(({ indexes }) => indexes.map(({ options }) => options.on)));
    const stored = (options: Options, own: Options | undefined): Options =>
        own
            ? { ...partOf(options, (word) => !storage.has(word)), ...partOf(own, (word) => storage.has(word)) }
            : partOf(options, (word) => !places.has(word) || known.has(options.on));
    return source.objects.map((object) => {
        if (!("indexes" in object)) {
            return object;
        }
        const own = owners.get(nameOf(object));
        const ownTable = own?.kind === "table" ? own : undefined;
        const ownIndex = (index: Index): Index | undefined =>
            own?.indexes.find(({ name }) => name === index.name) ?? own?.indexes.find((other) => columnsOf(other) === columnsOf(index));
        return {
            ...(object.kind === "table" ? withTypesOf(ownTable, withoutHidden(object, ownTable)) : object),
            options: stored(object.options, own?.options),
            indexes: object.indexes.map((index) => {
                const mine = ownIndex(index)?.options;
                const options = stored(index.options, mine);
                const areFiltered = mine?.where !== undefined && options.where !== undefined;
                const isHidden = areFiltered && [mine.where, options.where].includes(hiddenCondition);
                return { ...index, options: isHidden ? { ...options, where: mine.where! } : options };
            }),
        };
    });
}
