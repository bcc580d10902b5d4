/*
 * Reads one column again in full for the rows with the given keys, using a single SELECT. The key
 * columns are selected along with it, because the database may return the rows in any order and
 * leave some out. Each requested key is then looked up among the keys that came back.
 */
import { nameInSql } from "../../language/sqlNames.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { changedTable, keyCondition } from "./changeGenerator/changeUtils.ts";
import { explorerProviders } from "./explorerProviders.ts";
import type { OpenedTable } from "./openedTable.ts";

/** A column's complete values for the rows with these keys, in the same order. Undefined if a row no longer exists. */
export async function wholeValues(opened: OpenedTable, keys: readonly (string | null)[][], column: number): Promise<(Cell | undefined)[]> {
    const { session, engine, shape, signal } = opened;
    const { value: write, uncut = (name) => name } = explorerProviders[engine];
    const table = changedTable(opened);
    // Each `write` call gets this same object, which is spread into the query afterwards, so the
    // conditions must be built first.
    const values = { parameters: [] };
    const conditions = keys.map((key) => keyCondition(table, key, (of, value) => write(of, value, values)));
    // The wanted column must stay last: the code below takes the last cell as the value and those
    // before it as the key.
    const select = [...table.key, shape.columns[column]!].map(({ name }) => uncut(nameInSql(engine, name))).join(", ");
    const where = conditions.length === 1 ? conditions[0] : conditions.map((condition) => `(${condition})`).join(" OR ");
    const rows = await session.rows({ text: `SELECT ${select} FROM ${table.path} WHERE ${where}`, ...values }, { signal });
    // With one key there is nothing to match, so the key cells aren't compared.
    if (keys.length === 1) {
        return [rows.length === 1 ? rows[0]!.at(-1)! : undefined];
    }
    const found = new Map(rows.map((row) => [JSON.stringify(row.slice(0, -1).map(shownText)), row.at(-1)!]));
    return keys.map((key) => found.get(JSON.stringify(key)));
}
