import type { AskRows } from "../catalogQuery.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import type { Cell, EngineSession, Message, Sink } from "../sessions/engineSession.ts";

/** The error code of MySQL and MariaDB after waiting too long for a locked table. */
export const lockTimeout = "1205";
const incomplete =
    "Another session has locked a table, so the server can't return the complete structure. Try again when that session has finished.";

/** PostgreSQL's own words for this are "canceling statement due to lock timeout". */
export function explainLock(error: unknown): never {
    const isLocked = error instanceof StatementError && error.code === "55P03";
    throw isLocked ? new StatementError({ severity: "error", text: incomplete, code: error.code }) : error;
}

/** Adds the rows of each result to a list. */
const resultsIn =
    (results: (Cell[][] | undefined)[]): Sink["result"] =>
    () => {
        const rows: Cell[][] = [];
        results.push(rows);
        return {
            add(row) {
                rows.push(row);
                return undefined;
            },
            end() {},
        };
    };

/** The number of statements that are sent to the server at once. */
const atOnce = 50;

/** For sessions that accept several statements in one text. Each statement must return one result. */
export const askEach =
    (session: EngineSession): NonNullable<AskRows["each"]> =>
    async (texts) => {
        const answers: (Cell[][] | undefined)[] = [];
        while (answers.length < texts.length) {
            let refusal: Message | undefined;
            const worked = await session.run(
                { text: texts.slice(answers.length, answers.length + atOnce).join(";\n") },
                {
                    result: resultsIn(answers),
                    message(message) {
                        if (message.severity === "error") {
                            refusal ??= message;
                        }
                    },
                    changed() {},
                },
            );
            if (refusal?.code === lockTimeout) {
                throw new Error(incomplete);
            }
            if (refusal) {
                answers.push(undefined);
            } else if (!worked) {
                throw new Error("The query was cancelled.");
            }
        }
        return answers;
    };

/**
 * Returns the first result of each statement. Errors from the server reject with a `StatementError`. `changed` receives the number of rows
 * that each statement has changed.
 */
export const askSession =
    (session: EngineSession, changed: (rows: number) => void = () => {}): AskRows =>
    async (statement) => {
        const results: Cell[][][] = [];
        let failure: Error | undefined;
        let isIncomplete = false;
        const worked = await session.run(statement, {
            result: resultsIn(results),
            message(message) {
                if (message.severity === "error") {
                    failure ??= new StatementError(message);
                }
                // MariaDB omits a locked table from the catalog's results, and only sends a warning.
                isIncomplete ||= message.severity === "warning" && message.code === lockTimeout;
            },
            changed,
        });
        if (isIncomplete) {
            throw new Error(incomplete);
        }
        if (!worked) {
            throw failure ?? new Error("The query was cancelled.");
        }
        return results[0] ?? [];
    };

/** For a session that runs in a process of its own. `takesSeveral` says whether it accepts several queries at once. */
export function askBackendSession(session: BackendSession, signal: AbortSignal, takesSeveral: boolean): AskRows {
    const options = { signal, mostRows: Infinity };
    const ask: AskRows = (statement) => session.rows(statement, options);
    const together: AskRows["together"] = async ([first, ...others]) =>
        (await session.query({ ...first!, others }, options)).results.map(({ rows }) => rows);
    return Object.assign(ask, takesSeveral && { together });
}
