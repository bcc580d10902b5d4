/*
 * Finds, for each table that stays, the columns whose own default would be overwritten by a change
 * further up. It climbs from the table through the staying tables that it needs, and compares the
 * default that each column should have with what those pass on. It only returns statements,
 * grouped by table, and runs nothing.
 */
import { isDeepStrictEqual } from "node:util";
import { setOwnDefaults } from "../ddl/pgsqlTableDdl.ts";
import { objectKey, type Column, type SchemaObject, type Table } from "../metaInfo/schemaModel.ts";
import { isTable, type ChangeScope } from "./changeScope.ts";

/**
 * In PostgreSQL, a changed default is passed on to all tables that inherit the column, even to those with a default of their own. Returns
 * the statements that restore their own defaults.
 */
export function keptDefaults(
    { have, want, gone, altered }: ChangeScope,
    taken: ReadonlySet<string>,
    keyOf: (object: SchemaObject) => string,
): { table: Table; statements: string[] }[] {
    const columnOf = (key: string, name: string): Column | undefined => altered.get(key)?.to.columns.find((column) => column.name === name);
    // A column that is new in the parent or gets another type counts too, not only one whose
    // default differs.
    const isPassedOn = (parent: string, name: string): boolean => {
        const before = altered.get(parent)?.from.columns.find((column) => column.name === name);
        const after = columnOf(parent, name);
        return after !== undefined && (!before || before.type !== after.type || !isDeepStrictEqual(before.value, after.value));
    };
    const tables = [...have.values()].filter(isTable).filter((table) => !gone.has(keyOf(table)));
    // Translates the keys in `needs` into those of the scope's maps. Needs that aren't staying
    // tables find no entry and drop out.
    const keys = new Map(tables.map((table) => [objectKey(table), keyOf(table)]));
    return tables.flatMap((table) => {
        const key = keyOf(table);
        const wanted = taken.has(key) ? want.get(key) : table;
        const parents: string[] = [];
        // Climbs one level at a time. Skipping what was already found also ends the loop if tables
        // need each other.
        for (let found = table.needs; found.length > 0;) {
            const next = found.flatMap((need) => keys.get(need) ?? []).filter((need) => !parents.includes(need));
            parents.push(...next);
            found = next.flatMap((need) => have.get(need)!.needs);
        }
        if (!isTable(wanted) || !parents.some((parent) => altered.has(parent))) {
            return [];
        }
        const columns = wanted.columns.filter(
            ({ name, value }) =>
                (value.from === "default" || value.from === "nothing")
                && parents.some((parent) => isPassedOn(parent, name) && !isDeepStrictEqual(columnOf(parent, name)!.value, value)),
        );
        return [{ table, statements: setOwnDefaults(table, columns) }];
    });
}
