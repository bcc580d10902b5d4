import { wordsIn } from "../../language/reader/index.ts";
import { comparable } from "../mysqlQueries.ts";
import type { EngineSession, Message, Sink } from "../sessions/engineSession.ts";
import { askRows } from "./askPlan.ts";

/**
 * Changes to other tables may also fire these triggers, so one anywhere in the database is enough. In Turkish databases, "commit" and
 * "COMMIT" are different words, but not in code. READ COMMITTED only names an isolation level.
 */
const committing = `
    SELECT TOP (1) t.name FROM sys.triggers AS t JOIN sys.sql_modules AS m ON m.object_id = t.object_id
    WHERE t.is_disabled = 0 AND REPLACE(m.definition COLLATE Latin1_General_CI_AS, N'COMMITTED', N'') LIKE N'%COMMIT%'`;

/** Returns a SQL Server trigger that may commit the surrounding transaction. */
export async function committingTrigger(session: EngineSession, sink: Sink): Promise<string | undefined> {
    const [found] = (await askRows(session, { text: committing }, sink)) ?? [];
    return found && String(found.name);
}

/** MySQL warns about each broken view, in all databases. That has nothing to do with the user's statement. */
const onlyErrors = { isNoise: ({ severity }: Message): boolean => severity !== "error" };

const ofServer = ["performance_schema", "mysql", "sys"];

/**
 * The server's own tables often have common names, such as "user". They only count if the statement names their database or is run in it.
 */
function isNear(schema: string, text: string): string {
    const words = wordsIn(text, "mysql");
    const named = new Set(words.filter((_, at) => words[at + 1]?.key === ".").map(({ content }) => content));
    const foreign = ["information_schema", ...ofServer.filter((name) => !named.has(name.toUpperCase()))];
    return `(${schema} = database() or ${schema} not in (${foreign.map((name) => `'${name}'`).join(", ")}))`;
}

const withoutTransactions = (text: string): string => `
    select table_name as name from information_schema.tables
    where table_type = 'BASE TABLE' and ${isNear("table_schema", text)}
        and engine in (select engine from information_schema.engines where transactions = 'NO')`;

/** Code that a statement may run without naming it: triggers, views and functions, with the names that lead to them. */
const code = (text: string): string => `
    select ${comparable("event_object_table")} as name, action_statement as text from information_schema.triggers where ${isNear("trigger_schema", text)}
    union all select ${comparable("table_name")}, view_definition from information_schema.views where ${isNear("table_schema", text)}
    union all select ${comparable("routine_name")}, routine_definition from information_schema.routines where ${isNear("routine_schema", text)}`;

const namesIn = (text: string): string[] => wordsIn(text, "mysql").map(({ content }) => content.replaceAll("``", "`"));

/**
 * Returns a table without transactions (MyISAM, Aria, MEMORY) that a MySQL statement may change, either directly or through a trigger, view
 * or function. Only names are compared, so a table with the same name in another database counts, too.
 */
export async function lastingTableIn(session: EngineSession, text: string, sink: Sink): Promise<string | undefined> {
    const lasting = await askRows(session, { text: withoutTransactions(text) }, sink, onlyErrors);
    if (!lasting) {
        throw new Error("The server didn't say which tables don't support transactions, so the statement was not run.");
    }
    const names = new Map(lasting.map(({ name }) => [String(name).toUpperCase(), String(name)]));
    if (names.size === 0) {
        return undefined;
    }
    const rows = (await askRows(session, { text: code(text) }, sink, onlyErrors)) ?? [];
    const reached = new Set(namesIn(text));
    // A loop over a set also visits items that are added during the loop.
    for (const name of reached) {
        if (names.has(name)) {
            return names.get(name);
        }
        for (const row of rows) {
            if (String(row.name).toUpperCase() === name) {
                namesIn(String(row.text ?? "")).forEach((other) => reached.add(other));
            }
        }
    }
    return undefined;
}
