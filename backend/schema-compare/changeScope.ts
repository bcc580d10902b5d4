import type { EngineId } from "../../language/engines.ts";
import { objectKey, type Column, type DatabaseSchema, type SchemaObject, type Table, type UserType } from "../metaInfo/schemaModel.ts";
import type { TableDesign } from "../table-designer/designTypes.ts";
import { designOf } from "../table-designer/readDesign.ts";
import { mentions } from "../table-designer/columnsInSql.ts";
import { callsOf, computedBy, loosenedTable, valuesOf, type SpeaksOf } from "./loosenedTables.ts";
import { needsByName } from "./needsByName.ts";
import type { ObjectChange, ObjectWords } from "./objectWords.ts";
import type { Sameness } from "./sameness.ts";
import { tableTowards } from "./tableTowards.ts";

export interface ComparedPair {
    target: DatabaseSchema;
    source: DatabaseSchema;
    sameness: Sameness;
}

export interface AlteredTable {
    from: Table;
    to: TableDesign;
    /** Columns whose values or types change so much that anything that uses them is in the way. */
    moved: string[];
}

/** What happens to each object, by its key. */
export interface ChangeScope {
    have: ReadonlyMap<string, SchemaObject>;
    want: ReadonlyMap<string, SchemaObject>;
    needsOf(object: SchemaObject): string[];
    gone: ReadonlySet<string>;
    /** Triggers and other objects that are dropped along with their tables. */
    withTables: ReadonlySet<string>;
    altered: ReadonlyMap<string, AlteredTable>;
    /** Tables that first lose the parts that keep other objects from being dropped, by their keys. */
    loosened: ReadonlyMap<string, Table>;
    /** Whether an expression contains a value that its type will no longer have. */
    isStale: SpeaksOf;
    /** How other objects are changed in place. Undefined for objects that must be dropped and recreated. */
    changes: ReadonlyMap<string, ObjectChange | undefined>;
    /** All objects except tables that are dropped: permanently, to be created like the other side's, or to be recreated as they are. */
    away: ReadonlySet<string>;
    comesBack: readonly string[];
    created: readonly SchemaObject[];
}

export const isTable = (object: SchemaObject | undefined): object is Table => object?.kind === "table";

const isView = ({ kind }: SchemaObject): boolean => kind === "view" || kind === "materialized view";

/** Whether a column has this user-defined type, or an array of it. The server quotes fewer names than we do. */
export const isOfType = (written: string, { schema, name }: Pick<UserType, "schema" | "name">): boolean =>
    written.replaceAll('"', "").replace(/(?:\[\])+$/, "") === `${schema}.${name}`.replaceAll('"', "");

export const belongsTo = (object: SchemaObject, table: Pick<SchemaObject, "schema" | "name">): boolean =>
    (object.kind === "trigger" || object.kind === "rule" || object.kind === "policy")
    && object.schema === table.schema
    && object.signature === table.name;

function movedColumns(engine: EngineId, from: Table, to: TableDesign): string[] {
    const kept = new Map(to.columns.map((column) => [column.was, column]));
    const moved = from.columns.filter((column) => {
        const wanted = kept.get(column.name);
        return (
            !wanted
            || wanted.type !== column.type
            || wanted.options.collate !== column.options.collate
            // SQL Server refuses this, too, while a view is bound to the column.
            || (engine === "mssql" && wanted.nullable !== column.nullable)
            || (wanted.value.from === "expression") !== (column.value.from === "expression")
        );
    });
    return moved.map(({ name }) => name);
}

/** Removes the comments: objects that are equal without them only need new comments. */
const undescribed = (object: SchemaObject): SchemaObject =>
    ({
        ...object,
        comment: "",
        ...("columns" in object && !isTable(object) && { columns: object.columns.map((column) => ({ ...column, comment: "" })) }),
    }) as SchemaObject;

/** Finds out what happens to the ticked objects, and to everything that is in their way. */
export function changeScope(
    engine: EngineId,
    { target, source, sameness }: ComparedPair,
    taken: ReadonlySet<string>,
    words: ObjectWords,
): ChangeScope {
    const { keyOf, isSame } = sameness;
    const have = new Map(target.objects.map((object) => [keyOf(object), object]));
    const want = new Map(source.objects.map((object) => [keyOf(object), object]));
    const keys = new Map([...source.objects, ...target.objects].map((object) => [objectKey(object), keyOf(object)]));
    const named = engine === "sqlite" ? needsByName([target, source], sameness) : undefined;
    const needsOf = (object: SchemaObject): string[] => named?.get(object) ?? object.needs.map((need) => keys.get(need) ?? need);

    const gone = new Set([...taken].filter((key) => have.has(key) && !want.has(key)));
    const goneOwners = [...gone].flatMap((key) => have.get(key) ?? []).filter((object) => isTable(object) || isView(object));
    const staying = target.objects.filter(isTable).filter((table) => !gone.has(keyOf(table)));
    const withTables = new Set(target.objects.filter((object) => goneOwners.some((owner) => belongsTo(object, owner))).map(keyOf));
    const types = target.objects.filter((object): object is UserType => object.kind === "type" && !gone.has(keyOf(object)));

    const changes = new Map<string, ObjectChange | undefined>();
    const altered = new Map<string, AlteredTable>();
    const both = [...taken]
        .filter((key) => have.has(key) && want.has(key))
        .map((key) => ({ key, from: have.get(key)!, to: want.get(key)! }));
    for (const { key, from, to } of both) {
        if (isTable(from) && isTable(to)) {
            const design = tableTowards(engine, from, to, sameness);
            altered.set(key, { from, to: design, moved: movedColumns(engine, from, design) });
        }
    }
    const columnAfter = (table: Table, column: string): Column | undefined =>
        (altered.get(keyOf(table))?.to ?? table).columns.find(({ name }) => name === column);
    const triggersOf = (view: SchemaObject): SchemaObject[] =>
        target.objects.filter((object) => belongsTo(object, view) && !gone.has(keyOf(object)));
    const surroundings = { sameness, version: target.version, tables: staying, types, triggersOf };
    for (const { key, from, to } of both.filter((pair) => !isTable(pair.from))) {
        changes.set(key, isSame(undescribed(from), undescribed(to)) ? { statements: [] } : words.change(from, to, surroundings));
    }
    const noteMoved = (table: Table, columns: readonly string[]): void => {
        const known = altered.get(keyOf(table));
        if (known) {
            known.moved.push(...columns.filter((column) => !known.moved.includes(column)));
        } else if (columns.length > 0) {
            altered.set(keyOf(table), { from: table, to: designOf(table), moved: [...columns] });
        }
    };
    const disturbing = new Set([...changes].filter(([, change]) => change?.disturbsUsers).map(([key]) => key));
    for (const type of types.filter((other) => disturbing.has(keyOf(other)))) {
        for (const table of staying) {
            noteMoved(
                table,
                table.columns.filter((column) => isOfType(column.type, type)).map(({ name }) => name),
            );
        }
    }

    const away = new Set([...gone].filter((key) => !isTable(have.get(key))));
    changes.forEach((change, key) => change ?? away.add(key));
    const usesMoved = (object: SchemaObject): boolean =>
        "definition" in object
        && [...altered].some(
            ([key, { from, moved }]) =>
                moved.length > 0
                && (needsOf(object).includes(key) || belongsTo(object, from))
                && moved.some((column) => mentions(engine, object.definition, column)),
        );
    const isHindering = (object: SchemaObject): boolean =>
        (words.isInTheWay(object)
            && (needsOf(object).some((need) => away.has(need) || gone.has(need) || disturbing.has(need)) || usesMoved(object)))
        // SQL Server doesn't drop a type that a routine uses.
        || (engine === "mssql" && needsOf(object).some((need) => away.has(need) && have.get(need)?.kind === "type"));
    const goneRoutines = (): SchemaObject[] => [...away].flatMap((key) => have.get(key) ?? []).filter((object) => "parameters" in object);
    for (let before = -1; before < away.size;) {
        before = away.size;
        if (engine === "pgsql") {
            const calls = callsOf(goneRoutines());
            staying.forEach((table) => noteMoved(table, computedBy(table, calls)));
        }
        // Triggers and rules of a view are dropped with it, and must be recreated with it.
        const views = [...away].flatMap((key) => have.get(key) ?? []).filter(isView);
        for (const [key, object] of have) {
            if (!withTables.has(key) && views.some((view) => belongsTo(object, view))) {
                away.add(key);
            }
        }
        for (const [key, object] of have) {
            if (!isTable(object) && !away.has(key) && !withTables.has(key) && isHindering(object)) {
                away.add(key);
            }
        }
    }

    const loosened = new Map<string, Table>();
    const changedTypes = both.filter(({ key }) => disturbing.has(key));
    const isStale = valuesOf(changedTypes);
    const calls = callsOf(engine === "pgsql" ? goneRoutines() : []);
    for (const table of engine === "pgsql" ? staying : []) {
        const key = keyOf(table);
        const loose = loosenedTable(
            table,
            (expression) => calls(expression) || isStale(expression),
            ({ name, value }) => value.from === "identity" && (columnAfter(table, name)?.value.from ?? "identity") !== "identity",
        );
        if (loose !== table) {
            loosened.set(key, loose);
            altered.set(key, altered.get(key) ?? { from: table, to: designOf(table), moved: [] });
        }
    }
    for (const { key, from, to } of loosened.size > 0 ? changedTypes : []) {
        // By the time the tables' columns move to the new type, the loosened parts are gone.
        changes.set(key, words.change(from, to, { ...surroundings, tables: staying.map((table) => loosened.get(keyOf(table)) ?? table) }));
    }

    const comesBack = [...away].filter((key) => !gone.has(key));
    const unseen = comesBack
        .filter((key) => !changes.has(key))
        .map((key) => have.get(key)!)
        .find((object) => "definition" in object && object.definition === "");
    if (unseen) {
        throw new Error(
            `The ${unseen.kind} ${unseen.name} is in the way. Your login may not read its text, so it couldn't be created again.`,
        );
    }
    const places = new Map([...target.objects, ...source.objects].map((object, at) => [object, at]));
    const created = [...[...taken].filter((key) => !have.has(key) && want.has(key)), ...comesBack]
        .map((key) => {
            const [own, other] = [have.get(key), want.get(key)];
            // The source's version names what the object will need by then: a table may have become a view.
            return other && (taken.has(key) || (own && isSame(own, other))) ? other : own!;
        })
        .toSorted((a, b) => places.get(a)! - places.get(b)!);
    return { have, want, needsOf, gone, withTables, altered, loosened, isStale, changes, away, comesBack, created };
}
