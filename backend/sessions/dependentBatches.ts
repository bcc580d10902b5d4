import { wordsIn, type Word } from "../../language/reader/index.ts";
import type { EngineSession, Message } from "./engineSession.ts";

/** The database that the last USE of a SQL Server batch names, in upper case. */
const databaseIn = (batch: readonly Word[]): string | undefined =>
    batch.findLast((_, at) => batch[at - 1]?.key === "USE" && batch[at - 1]?.depth === 0)?.content;

/** Whether a batch begins a transaction that later batches commit. */
function beginsTransaction(batch: readonly Word[]): boolean {
    const begins = batch.findLastIndex(({ key }, at) => /^(?:DISTRIBUTED|TRAN|TRANSACTION)$/.test(key) && batch[at - 1]?.key === "BEGIN");
    const after = new Set(batch.slice(begins + 1).map(({ key }) => key));
    // A trial run always ends with a ROLLBACK. Others only roll back after a failure.
    const isTrial = after.has("ROLLBACK") && !after.has("IF") && !after.has("CATCH");
    return begins !== -1 && !after.has("COMMIT") && !isTrial;
}

/** Whether a batch turns off the rest of the script if the batch before it has failed. Scripts that compare databases do so. */
function handlesFailure(batch: string): boolean {
    const keys = new Set(wordsIn(batch, "mssql").map(({ key }) => key));
    return keys.has("@@ERROR") && keys.has("NOEXEC");
}

/**
 * Whether a batch that ended its transaction without an error did so after a failure: it rolled back in a CATCH, or a trigger did and the
 * batch caught that.
 */
export function hidesFailure(batch: string): boolean {
    const keys = new Set(wordsIn(batch, "mssql").map(({ key }) => key));
    return keys.has("CATCH") && !keys.has("COMMIT");
}

/**
 * Returns why the batches after a failed one must not run, if they depend on it. They may drop a table whose rows the failed batch should have
 * copied, or change another database than the one that the script is written for.
 */
export function whyStopped(
    { failed, next, wasInTransaction, endsScript }: { failed: string; next: string; wasInTransaction: boolean; endsScript: boolean },
    session: Pick<EngineSession, "transaction" | "database">,
): Message | undefined {
    const batch = wordsIn(failed, "mssql");
    const wanted = databaseIn(batch);
    const why = endsScript
        ? "must not run after a message with state 127"
        : handlesFailure(next)
          ? undefined
          : session.transaction() !== "none"
            ? "belong to the same transaction, which is still open"
            : wasInTransaction || beginsTransaction(batch)
              ? "were meant for a transaction that isn't open"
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
