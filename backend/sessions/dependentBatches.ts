import { wordsIn } from "../../language/reader/index.ts";
import type { EngineSession, Message } from "./engineSession.ts";

/** The database that the last USE of a SQL Server batch names, in upper case. */
const databaseIn = (text: string): string | undefined =>
    wordsIn(text, "mssql").findLast((_, at, words) => words[at - 1]?.key === "USE" && words[at - 1]?.depth === 0)?.content;

/**
 * Returns why the batches after a failed one must not run, if they depend on it. They may drop a table whose rows the failed batch should have
 * copied, or change another database than the one that the script is written for.
 */
export function whyStopped(
    failed: string,
    wasInTransaction: boolean,
    session: Pick<EngineSession, "transaction" | "database">,
): Message | undefined {
    const wanted = databaseIn(failed);
    const why =
        session.transaction() !== "none"
            ? "belong to the same transaction, which is still open"
            : wasInTransaction
              ? "were meant for the transaction that has ended"
              : wanted !== undefined && wanted !== session.database()?.toUpperCase()
                ? "were meant for another database"
                : undefined;
    return (
        why && {
            severity: "warning",
            text: `The run stopped here, because the next batches ${why}.`,
            detail: "To run a script to its end in spite of errors, begin it with :on error ignore.",
        }
    );
}
