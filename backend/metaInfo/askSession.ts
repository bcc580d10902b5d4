import type { AskRows } from "../catalogQuery.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession, Message } from "../sessions/engineSession.ts";

/** What MySQL and MariaDB say when they have waited too long for a table that somebody keeps locked. */
export const lockTimeout = "1205";
const incomplete =
    "Another session keeps a table locked, so the server can't tell the whole structure. Try again when that session is done.";

/** So many statements go to the server at once. */
const atOnce = 50;

/** For sessions that take several statements in one text, each with one result. */
export const askEach =
    (session: EngineSession): NonNullable<AskRows["each"]> =>
    async (texts) => {
        const answers: (Cell[][] | undefined)[] = [];
        while (answers.length < texts.length) {
            let refusal: Message | undefined;
            const worked = await session.run(
                { text: texts.slice(answers.length, answers.length + atOnce).join(";\n") },
                {
                    result() {
                        const rows: Cell[][] = [];
                        answers.push(rows);
                        return {
                            add(row) {
                                rows.push(row);
                                return undefined;
                            },
                            end() {},
                        };
                    },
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
                throw new Error("The question was cancelled.");
            }
        }
        return answers;
    };

/** The first result of each statement. An error of the server rejects with a `StatementError`. `changed` hears how many rows each has changed. */
export const askSession =
    (session: EngineSession, changed: (rows: number) => void = () => {}): AskRows =>
    async (statement) => {
        const results: Cell[][][] = [];
        let failure: Error | undefined;
        let isIncomplete = false;
        const worked = await session.run(statement, {
            result() {
                const rows: Cell[][] = [];
                results.push(rows);
                return {
                    add(row) {
                        rows.push(row);
                        return undefined;
                    },
                    end() {},
                };
            },
            message(message) {
                if (message.severity === "error") {
                    failure ??= new StatementError(message);
                }
                // MariaDB leaves such a table out of the catalog's answers, and only warns.
                isIncomplete ||= message.severity === "warning" && message.code === lockTimeout;
            },
            changed,
        });
        if (isIncomplete) {
            throw new Error(incomplete);
        }
        if (!worked) {
            throw failure ?? new Error("The question was cancelled.");
        }
        return results[0] ?? [];
    };
