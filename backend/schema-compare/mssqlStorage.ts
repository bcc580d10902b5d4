import { withoutHidden } from "../ddl/hiddenExpressions.ts";
import { hiddenCondition } from "../mssqlQueries.ts";
import type { Index, Options, SchemaObject } from "../metaInfo/schemaModel.ts";

/** File groups and partition schemes, and the column that divides the rows. */
const places: ReadonlySet<string> = new Set(["on", "partitioned by"]);
/** Everything that only says how SQL Server stores a table or an index. */
const storage: ReadonlySet<string> = new Set([...places, "fillfactor", "pad_index", "data_compression"]);

const partOf = (options: Options, isWanted: (word: string) => boolean): Options =>
    Object.fromEntries(Object.entries(options).filter(([word]) => isWanted(word)));

const nameOf = ({ schema, name }: SchemaObject): string => JSON.stringify([schema, name]).toLowerCase();
const columnsOf = ({ role, parts }: Index): string => JSON.stringify([role, parts.map(({ column }) => column)]).toLowerCase();

/**
 * Returns the source's objects as if they were stored like the target's. Otherwise, a script made from a test server would rebuild whole
 * tables of a production server or move them to another file group, or name one that doesn't exist there. Expressions that one of the logins
 * can't read count as equal.
 */
export function withStorageOf(target: readonly SchemaObject[], source: readonly SchemaObject[]): SchemaObject[] {
    const owners = new Map(target.flatMap((object) => ("indexes" in object ? [[nameOf(object), object] as const] : [])));
    const known = new Set([...owners.values()].flatMap(({ indexes }) => indexes.map(({ options }) => options.on)));
    const stored = (options: Options, own: Options | undefined): Options =>
        own
            ? { ...partOf(options, (word) => !storage.has(word)), ...partOf(own, (word) => storage.has(word)) }
            : partOf(options, (word) => !places.has(word) || known.has(options.on));
    return source.map((object) => {
        if (!("indexes" in object)) {
            return object;
        }
        const own = owners.get(nameOf(object));
        const ownIndex = (index: Index): Index | undefined =>
            own?.indexes.find(({ name }) => name === index.name) ?? own?.indexes.find((other) => columnsOf(other) === columnsOf(index));
        return {
            ...(object.kind === "table" ? withoutHidden(object, own?.kind === "table" ? own : undefined) : object),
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
