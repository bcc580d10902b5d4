/*
 * Answers requests for deadlocks, with a new session for each one. The request's signal goes to
 * the opening as well as to every query.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { collectDeadlocks } from "./deadlockCollectorService.ts";
import { DEADLOCK_COLLECTOR_CHANNELS, type DeadlockCollectorRequests } from "./requests.ts";

export function registerDeadlockCollectorIpcHandlers(ipc: Pick<Ipc, "handle">, open: Sessions["open"]): void {
    ipc.handle<DeadlockCollectorRequests>(DEADLOCK_COLLECTOR_CHANNELS, {
        collect: {
            async lasting({ signal }, connection, hours) {
                const session = await open(connection, undefined, signal);
                try {
                    // Without `await`, `finally` would close the session while the queries are
                    // still running.
                    return await collectDeadlocks((statement) => session.rows(statement, { signal }), hours);
                } finally {
                    await session.close();
                }
            },
        },
    });
}
