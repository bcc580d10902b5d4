/*
 * Works out which objects of a database need which others, and gives one reason for each pair. For
 * each object, it collects the names in its SQL text and, for a table, in its checks and column
 * expressions, then adds what the catalog reports, a trigger's table and a table's foreign keys. A
 * later step replaces the reason of an earlier one for the same target, except that the catalog
 * only fills gaps. Names are resolved through an index that ignores case, and results refer to
 * objects by their position in the given list.
 */
import type { EngineId } from "../../language/engines.ts";
import { objectKey, type Column, type ObjectName, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import type { Dependency } from "./dependencyTypes.ts";
import { usesIn, type UseKind } from "./usesIn.ts";

/** The schema that is searched first for names without one. */
const usualSchema: Partial<Record<EngineId, string>> = { mssql: "dbo", pgsql: "public" };

/** Finds objects by their names in SQL. */
class Names {
    /**
     * Positions by name in upper case. The schema isn't part of the key, so `dbo.Orders` and
     * `old.ORDERS` share an entry and are told apart in `named`.
     */
    private readonly byName = new Map<string, number[]>();
    private readonly objects: readonly SchemaObject[];
    private readonly usual: string | undefined;
    private readonly database: string | undefined;

    public constructor(objects: readonly SchemaObject[], engine: EngineId, database: string | undefined) {
        this.objects = objects;
        this.database = database?.toUpperCase();
        this.usual = usualSchema[engine];
        for (const [at, { name }] of objects.entries()) {
            const key = name.toUpperCase();
            this.byName.set(key, [...(this.byName.get(key) ?? []), at]);
        }
    }

    /** Overloaded routines share a name, so all of them are returned. */
    public named(path: readonly string[], by: SchemaObject, fits: (object: SchemaObject) => boolean): number[] {
        // Reversed, the name comes first however many parts there are: `Shop.dbo.Orders` gives
        // `Orders`, `dbo`, `Shop`.
        const [name = "", schema, database] = path.toReversed();
        // Unsuitable kinds are dropped before schemas are compared, so a table can't hide a
        // sequence of the same name.
        const found = (this.byName.get(name.toUpperCase()) ?? []).filter((at) => fits(this.objects[at]!));
        // A name without a schema is tried in the schema of the object that uses it, then in the
        // usual one. Failing both, it counts only if a single object fits, since a choice among
        // several would be a guess.
        const within = (wanted: string | undefined): number[] =>
            found.filter((at) => this.objects[at]!.schema.toUpperCase() === wanted?.toUpperCase());
        // Without a known database, no name in three parts matches.
        if (path.length === 2 || (path.length === 3 && database!.toUpperCase() === this.database)) {
            return within(schema === "" ? this.usual : schema);
        }
        // Names of another database or server aren't searched.
        return path.length > 2
            ? []
            : ([by.schema, this.usual].map(within).find((own) => own.length > 0) ?? (found.length === 1 ? found : []));
    }
}

/**
 * Synonyms count as sources and as routines, since they can stand for either.
 */
const isSource = ({ kind }: SchemaObject): boolean => /^(?:table|view|materialized view|synonym|function)$/.test(kind);
const isTable = ({ kind }: SchemaObject): boolean => kind === "table";
const isRelation = ({ kind }: SchemaObject): boolean => kind === "table" || kind === "view";
const isRoutine = ({ kind }: SchemaObject): boolean => /^(?:function|procedure|aggregate|package|synonym)$/.test(kind);

const mayBe: Record<UseKind, (object: SchemaObject) => boolean> = {
    Reads: isSource,
    Changes: isSource,
    Calls: isRoutine,
    Uses: ({ kind }) => kind === "sequence",
};
/** Later kinds say more about a use, and replace earlier ones. */
const rank: UseKind[] = ["Uses", "Calls", "Reads", "Changes"];

/** The column that has this type. Types in several schemas may share a name. */
const columnOfType = ({ columns }: Table, { schema, name }: SchemaObject): Column | undefined =>
    columns.find(({ type }) => type.replaceAll('"', "").replace(/(?:\[\])+$/, "") === `${schema}.${name}`)
    ?? columns.find(({ type }) => type.includes(name));

/**
 * Objects without a definition give an empty text, so only the later steps find their
 * dependencies.
 */
const textOf = (object: SchemaObject): string => ("definition" in object ? object.definition : "");

/**
 * Finds all dependencies, from foreign keys, the catalog, and the texts of views, routines and triggers. These may also name their own
 * `database`.
 */
export function findDependencies(engine: EngineId, objects: readonly SchemaObject[], database?: string): Dependency[] {
    const places = new Map(objects.map((object, at) => [objectKey(object), at]));
    const names = new Names(objects, engine, database);
    const found: Dependency[] = [];
    for (const [from, object] of objects.entries()) {
        // Keyed by the needed object, so each pair has one reason and the last `add` wins.
        const own = new Map<number, Dependency>();
        const add = (to: number | undefined, because: string, namesIt = false): void => {
            // Dependencies on the schema itself aren't interesting.
            if (to !== undefined && objects[to]!.kind !== "schema" && (to !== from || because.startsWith("Key "))) {
                // An object gets a dependency on itself only through a foreign key, as in a table
                // of employees and their managers. A recursive procedure gets none.
                own.set(to, { from, to, because, namesIt });
            }
        };
        // The exact key is tried first, then the name regardless of case. A trigger on a view is
        // found only in the second way, because the key is always that of a table.
        const table = (schema: string, name: string, fits = isTable): number | undefined => {
            const key: ObjectName = { kind: "table", schema, name, signature: "" };
            return places.get(objectKey(key)) ?? names.named([schema, name], object, fits)[0];
        };
        // Sorted from weakest to strongest, so a procedure that reads and changes `invoice` ends
        // with "Changes".
        const uses = usesIn(textOf(object), engine).toSorted((one, other) => rank.indexOf(one.does) - rank.indexOf(other.does));
        for (const { path, does } of uses) {
            names.named(path, object, mayBe[does]).forEach((to) => add(to, does, true));
        }
        if (object.kind === "table") {
            const parts = [
                ...object.checks.map(({ name, expression }) => [`Check ${name}`, expression] as const),
                ...object.columns.flatMap(({ name, value }) =>
                    "expression" in value
                        ? [[`${value.from === "default" ? "Default" : "Value"} of ${name}`, value.expression] as const]
                        : [],
                ),
            ];
            for (const [because, expression] of parts) {
                for (const { path, does } of usesIn(expression, engine)) {
                    // The reason is the check or column, not the kind of use: a default of
                    // `nextval('numbers')` gives "Default of number".
                    names.named(path, object, mayBe[does]).forEach((to) => add(to, because));
                }
            }
        }
        for (const needed of object.needs) {
            const to = places.get(needed);
            // A reason from the text says more than the catalog's bare fact, so it is kept. Needed
            // objects that aren't in the list are skipped.
            if (to !== undefined && !own.has(to)) {
                const typed = object.kind === "table" && columnOfType(object, objects[to]!);
                add(to, typed ? `Type of ${typed.name}` : object.kind.endsWith("view") ? "Reads" : "Uses", !typed);
            }
        }
        if (object.kind === "trigger") {
            // This replaces what the trigger's text says about the same table, even if it changes
            // that table.
            add(table(object.schema, object.table, isRelation), "Follows the changes of", true);
        }
        // Keys come last and so replace other reasons. If several keys lead to one table, the last
        // one is kept.
        for (const { name, columns, targetSchema, targetTable } of object.kind === "table" ? object.foreignKeys : []) {
            // A key without a name is described by its columns, such as "Key of region, number".
            add(table(targetSchema, targetTable), `Key ${name === "" ? `of ${columns.join(", ")}` : name}`);
        }
        found.push(...own.values());
    }
    return found;
}
