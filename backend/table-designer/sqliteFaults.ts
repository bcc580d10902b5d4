import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { counted } from "../counted.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell } from "../sessions/engineSession.ts";

const name = (text: string): string => nameInSql("sqlite", text);

export interface SqliteFaults {
    /** Sentences about views and triggers that refer to something missing. */
    broken: Set<string>;
    /** The number of rows that refer to missing rows, by their table and the table that they refer to. */
    orphans: Map<string, number>;
}

/** Returns the server's message. A cancel or a lost session isn't a fault of the database, so it is thrown again. */
function refusalOf(error: unknown): string {
    if (error instanceof StatementError) {
        return error.message;
    }
    throw error;
}

/** Finds everything that doesn't work in the database. SQLite itself notices only when it is used. */
export async function sqliteFaults(ask: AskRows): Promise<SqliteFaults> {
    const broken = new Set<string>();
    const tryOut = async (text: string, sentence: (why: string) => string): Promise<void> => {
        try {
            await ask({ text });
        } catch (error) {
            broken.add(sentence(refusalOf(error)));
        }
    };
    const views = await ask({ text: "SELECT name FROM sqlite_schema WHERE type = 'view'" });
    for (const view of views.map(([view]) => String(view))) {
        await tryOut(`SELECT * FROM ${name(view)} LIMIT 0`, (why) => `The view ${view} no longer works: ${why}.`);
    }
    // Some triggers only run when certain columns are updated.
    const triggered = await ask({
        text: `SELECT t.name, (SELECT group_concat(printf('"%w" = "%w"', c.name, c.name)) FROM pragma_table_info(t.name) AS c) FROM sqlite_schema AS t
            WHERE t.type = 'table' AND t.name IN (SELECT tbl_name FROM sqlite_schema WHERE type = 'trigger')`,
    });
    for (const [table, columns] of triggered.map((row) => row.map(String)) as [string, string][]) {
        const path = name(table);
        for (const change of [`DELETE FROM ${path}`, `UPDATE ${path} SET ${columns}`, `INSERT INTO ${path} DEFAULT VALUES`]) {
            await tryOut(`EXPLAIN ${change}`, (why) => `A trigger of ${table} no longer works: ${why}.`);
        }
    }
    const orphans = await ask({ text: 'SELECT "table", parent, COUNT(*) FROM pragma_foreign_key_check GROUP BY 1, 2' }).catch(
        (error): Cell[][] => {
            refusalOf(error);
            return [];
        },
    );
    return {
        broken,
        orphans: new Map(
            orphans.map(([table, parent, count]): [string, number] => [
                `of ${String(table)} refer to a missing row of ${String(parent)}`,
                Number(count),
            ]),
        ),
    };
}

/**
 * Returns a sentence about what is worse than before. Some rows may already have referred to missing ones, and there may be fewer of them
 * now.
 */
export function newFault(before: SqliteFaults, now: SqliteFaults): string | undefined {
    const sum = ({ orphans }: SqliteFaults): number => [...orphans.values()].reduce((one, other) => one + other, 0);
    const grown = sum(now) > sum(before) ? [...now.orphans].find(([whose, count]) => count > (before.orphans.get(whose) ?? 0)) : undefined;
    return [...now.broken].find((fault) => !before.broken.has(fault)) ?? (grown && `${counted(grown[1])} ${grown[0]}.`);
}
