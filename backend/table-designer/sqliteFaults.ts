import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { counted } from "../counted.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, Statement } from "../sessions/engineSession.ts";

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
    const tryOut = async (statement: Statement, sentence: (why: string) => string): Promise<Cell[][]> => {
        try {
            return await ask(statement);
        } catch (error) {
            const why = refusalOf(error);
            // A view needn't have triggers for all kinds of changes.
            if (!why.startsWith("cannot modify")) {
                broken.add(sentence(why));
            }
            return [];
        }
    };
    // Functions in defaults are only looked up for new rows.
    const relations = await ask({
        text: `SELECT type, name FROM pragma_table_list AS t WHERE schema = 'main'
            AND (type <> 'table' OR EXISTS (SELECT 1 FROM pragma_table_info(t.name) WHERE dflt_value LIKE '%(%'))`,
    });
    for (const [type, relation] of relations.map((row) => row.map(String)) as [string, string][]) {
        const path = name(relation);
        if (type === "view") {
            await tryOut({ text: `SELECT * FROM ${path} LIMIT 0` }, (why) => `The view ${relation} would stop working: ${why}.`);
        } else if (type === "virtual") {
            // A full-text index looks for its table only when it reads a row.
            await tryOut({ text: `SELECT * FROM ${path} LIMIT 1` }, (why) => `The virtual table ${relation} would stop working: ${why}.`);
        } else if (type === "table") {
            await tryOut({ text: `EXPLAIN INSERT INTO ${path} DEFAULT VALUES` }, (why) => `${relation} would refuse new rows: ${why}.`);
        }
    }
    const triggered = await ask({ text: "SELECT DISTINCT tbl_name FROM sqlite_schema WHERE type = 'trigger'" });
    for (const table of triggered.map(([table]) => String(table))) {
        const isBroken = (why: string): string => `A trigger of ${table} would stop working: ${why}.`;
        // Some triggers only run when certain columns are updated.
        const columns = `SELECT group_concat(printf('"%w" = "%w"', name, name)) FROM pragma_table_info(?)`;
        const [[sets] = []] = await tryOut({ text: columns, parameters: [table] }, isBroken);
        const path = name(table);
        for (const change of [`DELETE FROM ${path}`, `UPDATE ${path} SET ${String(sets)}`, `INSERT INTO ${path} DEFAULT VALUES`]) {
            await tryOut({ text: `EXPLAIN ${change}` }, isBroken);
        }
    }
    const orphans = new Map<string, number>();
    const referring = await ask({
        text: "SELECT DISTINCT t.name FROM pragma_table_list AS t CROSS JOIN pragma_foreign_key_list(t.name) WHERE t.schema = 'main'",
    });
    for (const table of referring.map(([table]) => String(table))) {
        const rows = await tryOut(
            { text: "SELECT parent, COUNT(*) FROM pragma_foreign_key_check(?) GROUP BY 1", parameters: [table] },
            (why) => `A foreign key of ${table} would stop working: ${why}.`,
        );
        for (const [parent, count] of rows) {
            orphans.set(`of ${table} refer to a missing row of ${String(parent)}`, Number(count));
        }
    }
    return { broken, orphans };
}

/**
 * Returns a sentence about what is worse than before. Something may have been broken already, and may now have another name. Some rows may
 * already have referred to missing ones.
 */
export function newFault(before: SqliteFaults, now: SqliteFaults): string | undefined {
    const sum = ({ orphans }: SqliteFaults): number => [...orphans.values()].reduce((one, other) => one + other, 0);
    if (now.broken.size > before.broken.size) {
        return [...now.broken].find((fault) => !before.broken.has(fault));
    }
    const grown = sum(now) > sum(before) ? [...now.orphans].find(([whose, count]) => count > (before.orphans.get(whose) ?? 0)) : undefined;
    return grown && `${counted(grown[1])} ${grown[0]}.`;
}
