/*
 * Turns one edited row into an INSERT, UPDATE or DELETE for the table's engine. Inserts go through
 * the engine's own generator, since engines differ in how they return a new key; updates and
 * deletes share one wording. The caller's `write` decides how values appear, so the statements for
 * display take the same path as those that are executed.
 */
import type { EngineId } from "../../../language/engines.ts";
import { valueSql } from "../../sqlValues.ts";
import { explorerProviders } from "../explorerProviders.ts";
import { byName, type RowEdit, type WrittenEdit } from "../requests.ts";
import { deleteText, updateText, type ChangedTable, type ChangeGenerator, type WriteValue } from "./changeUtils.ts";
import { mssqlChangeGenerator } from "./mssqlChangeGenerator.ts";
import { mysqlChangeGenerator } from "./mysqlChangeGenerator.ts";
import { oracleChangeGenerator } from "./oracleChangeGenerator.ts";
import { pgsqlChangeGenerator } from "./pgsqlChangeGenerator.ts";
import { sqliteChangeGenerator } from "./sqliteChangeGenerator.ts";

/**
 * `satisfies` demands an entry for each engine, yet keeps the exact type of each generator.
 */
export const changeGenerators = {
    mssql: mssqlChangeGenerator,
    mysql: mysqlChangeGenerator,
    oracle: oracleChangeGenerator,
    pgsql: pgsqlChangeGenerator,
    sqlite: sqliteChangeGenerator,
} as const satisfies Record<EngineId, ChangeGenerator>;

/** Returns the statement for one row. */
export function changeText(table: ChangedTable, edit: RowEdit, write: WriteValue, storage?: ReadonlyMap<string, string>): string {
    switch (edit.does) {
        case "insert":
            return changeGenerators[table.engine].insert(table, edit, write);
        case "update":
            // `storage` matters only here, because only an update replaces a value that already
            // has a storage class.
            return updateText(table, edit, write, storage);
        case "delete":
            return deleteText(table, edit, write);
    }
}

/** Returns the statements for display, with their values as literals. */
export function writtenEdits(table: ChangedTable, edits: readonly RowEdit[]): WrittenEdit[] {
    const literal: WriteValue = (column, value) => {
        // Throws if the value can't be saved.
        explorerProviders[table.engine].value(column, value, { parameters: [] });
        return valueSql(table.engine, column, value);
    };
    return edits.map((edit) => {
        // Caught per edit, so a row that can't be written gives a problem at its own index and the
        // others still get their statements.
        try {
            return { sql: `${changeText(table, { ...edit, values: byName(edit.values) }, literal)};` };
        } catch (error) {
            return { problem: (error as Error).message };
        }
    });
}
