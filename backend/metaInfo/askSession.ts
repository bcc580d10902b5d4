import type { AskRows } from "../catalogQuery.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession } from "../sessions/engineSession.ts";

/** So many statements go to the server at once. */
const atOnce = 50;

/** For sessions that take several statements in one text, each with one result. */
export const askEach =
    (session: EngineSession): NonNullable<AskRows["each"]> =>
    async (texts) => {
        const answers: (Cell[][] | undefined)[] = [];
        while (answers.length < texts.length) {
            let isRefused = false;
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
                    message: ({ severity }) => void (isRefused ||= severity === "error"),
                    changed() {},
                },
            );
            if (isRefused) {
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
            },
            changed,
        });
        if (!worked) {
            throw failure ?? new Error("The question was cancelled.");
        }
        return results[0] ?? [];
    };
