// Scripts that change everything or nothing, also in consoles that go on after an error.
import type { EngineId } from "../../language/engines.ts";

/** Oracle begins transactions by itself. */
export const transactionWords: Record<EngineId, { begin?: string; commit: string }> = {
    pgsql: { begin: "BEGIN", commit: "COMMIT" },
    mysql: { begin: "START TRANSACTION", commit: "COMMIT" },
    // Locks the database for writing right away.
    sqlite: { begin: "BEGIN IMMEDIATE", commit: "COMMIT" },
    mssql: { begin: "BEGIN TRANSACTION", commit: "COMMIT TRANSACTION" },
    oracle: { commit: "COMMIT" },
};

/** Otherwise SQL Server would keep the other statements' changes when one fails. */
export const rollingBackAtErrors = "SET XACT_ABORT ON";

/** In UTF-16 units. SQL Server compiles a batch as a whole and runs out of memory for very long ones. */
const longestBatch = 1_000_000;

/** XACT_ABORT doesn't roll back if a batch can't be compiled, for instance because a column is missing. */
const afterBatch = "GO\nIF @@ERROR <> 0 AND @@TRANCOUNT > 0 ROLLBACK TRANSACTION;\n";

/**
 * Divides a script for SQL Server into batches where it is long, and around lines that must be run alone. Its consoles go on after an error.
 * Without the check, the next batches would be permanent, although the failed one isn't.
 */
export function* inBatches(
    engine: EngineId,
    lines: Iterable<string>,
    runsAlone: (line: string) => boolean = () => false,
): Generator<string> {
    let length = 0;
    let isDivided = false;
    let wasAlone = false;
    for (const line of lines) {
        const isAlone = runsAlone(line);
        if (engine === "mssql" && (length > longestBatch || wasAlone || (isAlone && length > 0))) {
            yield `${afterBatch}IF @@TRANCOUNT = 0 SET NOEXEC ON;\nGO\n`;
            [length, isDivided] = [0, true];
        }
        length += line.length;
        wasAlone = isAlone;
        yield line;
    }
    yield isDivided ? `${afterBatch}SET NOEXEC OFF;\n` : "";
}
