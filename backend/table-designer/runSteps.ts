import type { EngineId } from "../../language/engines.ts";
import { withZeroDates } from "../mysqlQueries.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { isTransactional } from "./designerOffers.ts";
import type { DesignStep } from "./designTypes.ts";
import { newFault, sqliteFaults, type SqliteFaults } from "./sqliteFaults.ts";

export interface RefusedStep {
    /** Missing if all steps have run, but the database would no longer work as before. */
    step?: DesignStep;
    error: Error;
    /** The number of steps that remain in effect. */
    done: number;
    /** Whether nothing was run because the structure has changed since the steps were written. */
    isOutdated?: boolean;
    /**
     * Whether the session was lost, so that the server may or may not have finished the step. If `step` is missing, this refers to the
     * commit.
     */
    isUnknown?: boolean;
}

/**
 * Returns SQLite's version number of the database structure, which grows with every change. Rebuilding a table would drop whatever others
 * have added since it was read. Other servers change a table piece by piece.
 */
export async function structureNumber(session: BackendSession, engine: EngineId): Promise<string | undefined> {
    const [[number] = []] = engine === "sqlite" ? await session.rows("PRAGMA schema_version") : [];
    return number === undefined ? undefined : String(number);
}

/**
 * While a change waits for a table that another session uses, the server makes everybody else wait behind it. So it gives up after a while,
 * with the error `code`. MySQL also waits at the end of a change that may have taken hours, so it gets more time.
 */
const lockLimits: Partial<Record<EngineId, { set: string; code: string }>> = {
    pgsql: { set: "SET LOCAL lock_timeout = '5s'", code: "55P03" },
    mysql: { set: `${withZeroDates}, lock_wait_timeout = 30`, code: "1205" },
    mssql: { set: "SET LOCK_TIMEOUT 5000", code: "1222" },
    // By default, the server doesn't wait at all, so any open change of a row would stop the save halfway.
    oracle: { set: "ALTER SESSION SET DDL_LOCK_TIMEOUT = 5", code: "ORA-00054" },
};
const lockedOut =
    "Another session is using the table. The change gave up, because nobody else can use the table while it waits. Try again when that session has finished.";

/**
 * Runs the statements: all or none if the engine can roll them back. Returns what the server refused. `structure` is the structure's number
 * at the time when the statements were last checked against it.
 */
export async function runSteps(
    session: BackendSession,
    engine: EngineId,
    steps: readonly DesignStep[],
    signal: AbortSignal,
    told: (step: number) => void,
    structure: string | undefined,
): Promise<RefusedStep | undefined> {
    const { strictly, foreignKeys, begin, commit, rollback } = explorerProviders[engine];
    const isOne = isTransactional(engine);
    const limit = lockLimits[engine];
    const settings = [
        limit?.set,
        strictly,
        // Rebuilding a table drops the old one, which would delete the rows that refer to it.
        foreignKeys?.off,
    ].filter((text) => typeof text === "string");
    const faults = (): Promise<SqliteFaults> => sqliteFaults((statement) => session.rows(statement, { signal }));
    let before: SqliteFaults | undefined;
    if (engine === "pgsql") {
        // All at once, because each round trip to a distant server takes long.
        await session.query([begin, ...settings].join("; "));
    } else {
        for (const text of settings) {
            await session.query(text);
        }
        before = engine === "sqlite" ? await faults() : undefined;
        if (isOne && begin) {
            try {
                await session.query(begin);
            } catch (error) {
                // Another program has locked the SQLite file.
                return { error: error as Error, done: 0 };
            }
        }
    }
    if ((await structureNumber(session, engine)) !== structure) {
        await session.query(rollback);
        return { error: new Error("Someone else has just changed the structure of the database."), done: 0, isOutdated: true };
    }
    for (const [at, step] of steps.entries()) {
        told(at);
        try {
            await session.query(step.sql, { signal });
        } catch (error) {
            const isLost = session.isLost();
            if (isOne && !isLost) {
                await session.query(rollback);
            }
            const isCancelled = signal.aborted;
            if (!isCancelled && !isLost && !(error instanceof StatementError)) {
                throw error;
            }
            const { code } = error as Partial<StatementError>;
            const isLockedOut = limit !== undefined && code === limit.code;
            return {
                step,
                error: isCancelled
                    ? new Error("You cancelled it.")
                    : isLockedOut
                      ? new StatementError({ severity: "error", text: lockedOut, code })
                      : (error as Error),
                done: isOne ? 0 : at,
                ...(isLost && !isOne && { isUnknown: true }),
            };
        }
    }
    const fault = before && newFault(before, await faults());
    if (fault !== undefined) {
        await session.query(rollback);
        return { error: new Error(fault), done: 0 };
    }
    if (isOne) {
        try {
            await session.query(commit);
        } catch (error) {
            return { error: error as Error, done: 0, ...(session.isLost() && { isUnknown: true }) };
        }
    }
    return undefined;
}
