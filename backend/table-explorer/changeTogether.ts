import type { EngineId } from "../../language/engines.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import { shownText } from "../result-cache/sqliteTypeEncoding.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { changeText } from "./changeGenerator/index.ts";
import { fileOf, type ChangedTable, type WriteValue } from "./changeGenerator/changeUtils.ts";
import type { Key } from "./changedRows.ts";
import { explorerProviders } from "./explorerProviders.ts";
import type { RowEdit } from "./requests.ts";

/** The most content in one message (in UTF-16 units). Servers have limits. */
const longestText = 500_000;

interface Several {
    /** Added to each statement, so that it returns a result that shows how many rows it has changed. */
    asked: (does: RowEdit["does"]) => string;
    count: (rows: Cell[][]) => number;
    newKey: (table: ChangedTable, edit: RowEdit, row: Cell[]) => Key | undefined;
}

/** Servers that accept several statements in one message, run them one after the other and return a result for each. */
const several: Partial<Record<EngineId, Several>> = {
    pgsql: {
        // An insert already returns the key.
        asked: (does) => (does === "insert" ? "" : " RETURNING 1"),
        count: (rows) => rows.length,
        newKey: (_, __, row) => row.map(shownText),
    },
    mysql: {
        asked: () => "; SELECT ROW_COUNT(), LAST_INSERT_ID()",
        count: (rows) => Number(rows[0]?.[0]),
        newKey: (table, edit, [, last]) => wholeKey(table, edit, [shownText(last!)]),
    },
};

/** Messages with several statements can't have parameters. The server treats a literal in quotes like one. */
const literalIn =
    (engine: EngineId): WriteValue =>
    (column, value) => {
        const values: { parameters: string[] } = { parameters: [] };
        const written = explorerProviders[engine].value(column, value, values);
        const [text] = values.parameters;
        if (text === undefined) {
            return written;
        }
        // With the E, a backslash has the same meaning whatever the server's settings are.
        return text.includes("\\") ? `E${quotedText(engine, text.replaceAll("\\", "\\\\"))}` : quotedText(engine, text);
    };

/** Returns a new row's key. `chosen` has the values that the database has chosen; if some are missing, the key is unknown. */
export function wholeKey({ key }: ChangedTable, { values }: RowEdit, chosen: readonly (string | null)[]): Key | undefined {
    const missing = key.filter(({ name }) => (values[name] ?? null) === null);
    const isWhole = missing.every((_, at) => (chosen[at] ?? "0") !== "0");
    return isWhole ? key.map((column) => (missing.includes(column) ? chosen[missing.indexOf(column)]! : values[column.name]!)) : undefined;
}

/** Returns the key of an existing row after its change. */
export const changedKey = ({ key }: ChangedTable, edit: RowEdit): Key | undefined =>
    edit.does === "delete" ? undefined : key.map(({ name }, at) => (name in edit.values ? edit.values[name]! : edit.key[at]!));

/**
 * Changes several rows with one message, since the server may be far away, and returns their new keys. If a statement fails or doesn't
 * change exactly one row, all of them are undone and the result is undefined. The rows must then be changed one by one, to find the one that
 * is refused.
 */
export async function changeTogether(
    session: BackendSession,
    table: ChangedTable,
    edits: readonly RowEdit[],
    signal: AbortSignal,
): Promise<(Key | undefined)[] | undefined> {
    const { engine, columns } = table;
    const way = several[engine];
    const hasFile = ({ values }: RowEdit): boolean => columns.some((column) => fileOf(column, values[column.name] ?? null) !== undefined);
    const length = edits.flatMap(({ values }) => Object.values(values)).reduce((sum, value) => sum + (value?.length ?? 0), 0);
    if (!way || edits.length < 2 || length > longestText || edits.some(hasFile)) {
        return undefined;
    }
    let text: string;
    try {
        text = edits.map((edit) => changeText(table, edit, literalIn(engine)) + way.asked(edit.does)).join("; ");
    } catch {
        return undefined;
    }
    // MySQL's texts grow up to six times when they are written. PostgreSQL's messages end at a zero.
    if (text.length > longestText || text.includes("\0")) {
        return undefined;
    }
    // In a message of its own: the server may refuse the other one as a whole.
    await session.query("SAVEPOINT several", { signal });
    let failure: unknown;
    try {
        const { results } = await session.query(text, { signal });
        if (results.length === edits.length && results.every(({ rows }) => way.count(rows) === 1)) {
            return edits.map((edit, at) =>
                edit.does === "insert" ? way.newKey(table, edit, results[at]!.rows[0]!) : changedKey(table, edit),
            );
        }
    } catch (error) {
        if (!(error instanceof StatementError)) {
            throw error;
        }
        failure = error;
    }
    await session.query("ROLLBACK TO SAVEPOINT several", { signal }).catch((error: unknown) => {
        // After a deadlock, MySQL has rolled back the complete transaction.
        throw failure ?? error;
    });
    return undefined;
}
