import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askEach, askSession } from "../metaInfo/askSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import type { PlanServer } from "../table-designer/planServer.ts";

export interface OpenedDatabase extends PlanServer {
    close: () => Promise<void>;
}

/**
 * The target of a session that only reads the catalog. In PostgreSQL, this includes texts that the server processes in a view, which it would
 * refuse on a read-only connection. The view is rolled back.
 */
export const readingCatalog = ({ connection, ...target }: Target): Target => ({
    ...target,
    connection: connection.engine === "pgsql" ? { ...connection, readOnly: false } : connection,
    takesSeveral: connection.engine === "mysql",
});

/** Opens a session in this process, and closes it when `signal` aborts. `countingTime` limits all counts together, in milliseconds. */
export async function openDatabase(target: Target, signal: AbortSignal, countingTime = 0): Promise<OpenedDatabase> {
    const session = await openEngineSession(target, () => {});
    signal.addEventListener("abort", () => session.cancel());
    const ask: AskRows = Object.assign(askSession(session), target.takesSeveral && { each: askEach(session) });
    let left = countingTime;
    return {
        ask,
        async count(query) {
            if (left <= 0) {
                return undefined;
            }
            const began = performance.now();
            let isLate = false;
            const limit = setTimeout(() => {
                isLate = true;
                session.cancel();
            }, left);
            try {
                // With parameters, PostgreSQL accepts only one statement, whatever the other database's texts contain.
                const [[count] = []] = await ask({ text: query, ...(target.connection.engine === "pgsql" && { parameters: [] }) });
                return Number(count);
            } catch (error) {
                if (isLate) {
                    return undefined;
                }
                throw error;
            } finally {
                clearTimeout(limit);
                left -= performance.now() - began;
            }
        },
        close: () => session.close(),
    };
}
