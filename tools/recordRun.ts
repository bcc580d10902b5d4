/*
 * Turns the callbacks of one run into a single list, where a result holds one entry that its rows
 * and end state fill in later.
 */
import type { Cell, EngineSession, Message, ResultColumn, Statement } from "../backend/sessions/engineSession.ts";

export type Told = { columns: ResultColumn[]; rows: Cell[][]; state?: "complete" | "cut off" } | Message | { changed: number };

/** Runs a statement and records what its session reports, in order. `busy` makes the rows wait, as a full store does. */
export async function recordRun(
    session: EngineSession,
    statement: string | Statement,
    busy?: (row: number) => Promise<void> | undefined,
): Promise<{ worked: boolean; told: Told[] }> {
    const told: Told[] = [];
    const worked = await session.run(typeof statement === "string" ? { text: statement } : statement, {
        result(columns) {
            const result: Told = { columns, rows: [] };
            // Added before its first row, so the result stays ahead of messages that arrive
            // between rows. Without a call of `end`, its `state` stays undefined.
            told.push(result);
            return {
                add: (row) => {
                    result.rows.push(row);
                    // The row is already recorded here, so `busy` receives 1 for the first row of
                    // each result.
                    return busy?.(result.rows.length);
                },
                end: (state) => {
                    result.state = state;
                },
            };
        },
        message: (message) => told.push(message),
        changed: (changed) => told.push({ changed }),
    });
    return { worked, told };
}
