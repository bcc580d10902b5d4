import type { EngineId } from "../../language/engines.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { isTransactional } from "./designerOffers.ts";
import type { DesignStep } from "./designTypes.ts";
import { newFault, sqliteFaults, type SqliteFaults } from "./sqliteFaults.ts";

export interface RefusedStep {
    /** Missing when all have run, but the database wouldn't work as before. */
    step?: DesignStep;
    error: Error;
    /** Steps that stay done. */
    done: number;
    /** Whether nothing ran, since the structure is no longer the one that the steps were written for. */
    isOutdated?: boolean;
    /** Whether the session was lost, so that nobody knows if the server has finished the step. Without a step that is the commit. */
    isUnknown?: boolean;
}

/**
 * SQLite's number of the database's structure, which changes with it. A table that is rebuilt loses whatever others have added since
 * it was read; other servers change a table piece by piece.
 */
export async function structureNumber(session: BackendSession, engine: EngineId): Promise<string | undefined> {
    const [[number] = []] = engine === "sqlite" ? await session.rows("PRAGMA schema_version") : [];
    return number === undefined ? undefined : String(number);
}

/**
 * Runs the statements, all or none where the engine can take them back. Answers what the server refused. `structure` is the number
 * that the structure had when the statements were last compared with it.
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
    if (engine === "pgsql") {
        // The catalog was read without it, but people write names as their sessions understand them.
        await session.query("RESET search_path");
    }
    if (strictly) {
        await session.query(strictly);
    }
    if (foreignKeys) {
        // Rebuilding a table drops the old one, which would delete the rows that refer to it.
        await session.query(foreignKeys.off);
    }
    const faults = (): Promise<SqliteFaults> => sqliteFaults((statement) => session.rows(statement, { signal }));
    const before = engine === "sqlite" ? await faults() : undefined;
    if (isOne && begin) {
        await session.query(begin);
    }
    if ((await structureNumber(session, engine)) !== structure) {
        await session.query(rollback);
        return { error: new Error("Somebody else has just changed the structure of the database."), done: 0, isOutdated: true };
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
            return {
                step,
                error: isCancelled ? new Error("You cancelled it.") : (error as Error),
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
