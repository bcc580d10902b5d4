import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";

const name = (text: string): string => nameInSql("sqlite", text);

/**
 * What doesn't work in the database, as sentences: views and triggers that name something missing, and rows whose foreign keys
 * name no row. SQLite itself notices only when they are used.
 */
export async function sqliteFaults(ask: AskRows): Promise<Set<string>> {
    const faults = new Set<string>();
    const tryOut = async (text: string, sentence: (why: string) => string): Promise<void> => {
        try {
            await ask({ text });
        } catch (error) {
            faults.add(sentence((error as Error).message));
        }
    };
    const views = await ask({ text: "SELECT name FROM sqlite_schema WHERE type = 'view'" });
    for (const view of views.map(([view]) => String(view))) {
        await tryOut(`SELECT * FROM ${name(view)} LIMIT 0`, (why) => `The view ${view} doesn't work any more: ${why}.`);
    }
    const triggered = await ask({
        text: `SELECT t.name, (SELECT c.name FROM pragma_table_info(t.name) AS c LIMIT 1) FROM sqlite_schema AS t
            WHERE t.type = 'table' AND t.name IN (SELECT tbl_name FROM sqlite_schema WHERE type = 'trigger')`,
    });
    for (const [table, column] of triggered.map((row) => row.map(String)) as [string, string][]) {
        const path = name(table);
        for (const change of [
            `DELETE FROM ${path}`,
            `UPDATE ${path} SET ${name(column)} = ${name(column)}`,
            `INSERT INTO ${path} DEFAULT VALUES`,
        ]) {
            await tryOut(`EXPLAIN ${change}`, (why) => `A trigger of ${table} doesn't work any more: ${why}.`);
        }
    }
    const orphans = await ask({ text: 'SELECT "table", parent, COUNT(*) FROM pragma_foreign_key_check GROUP BY 1, 2' }).catch(() => []);
    for (const [table, parent, count] of orphans) {
        faults.add(`${String(count)} rows of ${String(table)} name no row of ${String(parent)}.`);
    }
    return faults;
}
