import type { EngineId } from "../../language/engines.ts";
import { inBatches, rollingBackAtErrors, transactionWords } from "../ddl/scriptTransaction.ts";
import { beforeMore, consoleScript, isProgramOf, scriptText, stoppingAtErrors } from "../ddl/scriptText.ts";
import { isTransactional } from "./designerOffers.ts";

/** SQL Server refuses to create such tables in a transaction. */
const isInMemory = (statement: string): boolean => /\bMEMORY_OPTIMIZED = ON\b/.test(statement);

/** After an error in a system procedure, such as sp_rename, SQL Server runs the rest of the batch in spite of XACT_ABORT. */
const runsAlone = (line: string): boolean => isProgramOf("mssql", line) || /^\s*EXEC\b/.test(line);

/** Within a transaction, SQLite ignores this setting. */
const isSetting = (statement: string): boolean => statement.startsWith("PRAGMA foreign_keys");

/**
 * Returns a script that changes the structure of a database as `runSteps` does: completely or not at all, if the engine can roll such changes
 * back. The statements in `ahead` must be committed before the others can run.
 */
export function structureScript(engine: EngineId, statements: readonly string[], ahead: readonly string[] = []): string {
    if (!isTransactional(engine) || statements.length < 2 || statements.some(isInMemory)) {
        return consoleScript(engine, [...ahead, ...statements]);
    }
    const { begin, commit } = transactionWords[engine];
    if (engine === "mssql") {
        const lines = [...statements, commit].map((text) => `\n${isProgramOf(engine, text) ? text : `${beforeMore(text)};`}\n`);
        return [...inBatches(engine, [`${rollingBackAtErrors};\n${begin};\n`, ...lines], runsAlone)].join("").trimEnd();
    }
    const first = [...ahead, ...new Set(statements.filter(isSetting))];
    const others = statements.filter((statement) => !isSetting(statement));
    return `${stoppingAtErrors[engine] ?? ""}${scriptText(engine, [...first, begin!, ...others, commit])}`;
}
