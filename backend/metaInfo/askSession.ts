import type { AskRows } from "../catalogQuery.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { Cell, EngineSession } from "../sessions/engineSession.ts";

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
