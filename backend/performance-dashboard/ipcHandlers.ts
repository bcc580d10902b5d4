/*
 * Connects the dashboard's requests to the server being watched. A connection's id is resolved to
 * its target, whose engine chooses the provider. Watching and reading everything go through one
 * shared watch, so several viewers of a connection share its session and its data of the last
 * hour. A stored plan is fetched over a short session of its own instead.
 */
import type { EngineId } from "../../language/engines.ts";
import type { Ipc } from "../../desktop/ipc.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { PerformanceProvider } from "./performanceProvider.ts";
import { createPerformanceWatch, type PerformanceWatch } from "./performanceWatch.ts";
import { mssqlPerformance } from "./providers/mssqlPerformance.ts";
import { mysqlPerformance } from "./providers/mysqlPerformance.ts";
import { pgsqlPerformance } from "./providers/pgsqlPerformance.ts";
import { PERFORMANCE_CHANNELS, type PerformanceRequests } from "./requests.ts";
import { createSizeHistory } from "./sizeHistory.ts";

const providers: Partial<Record<EngineId, PerformanceProvider>> = {
    mssql: mssqlPerformance,
    mysql: mysqlPerformance,
    pgsql: pgsqlPerformance,
};

function providerOf({ connection }: Target): PerformanceProvider {
    const provider = providers[connection.engine];
    if (!provider) {
        throw new Error("Performance can only be shown for SQL Server, PostgreSQL, MySQL and MariaDB.");
    }
    return provider;
}

interface Surroundings {
    userData: string;
    open: Sessions["open"];
    targetOf: (id: string) => Promise<Target>;
}

export function registerPerformanceDashboardIpcHandlers(ipc: Ipc, { userData, open, targetOf }: Surroundings): void {
    const history = createSizeHistory(userData);
    /** By saved connection, since an edited one may lead to another server. */
    const watches = new Map<string, PerformanceWatch>();

    async function watchOf(connection: string): Promise<PerformanceWatch> {
        const target = await targetOf(connection);
        // An edit, for example to the host, changes this key and so leads to a new watch;
        // unchanged connections find the existing one.
        const key = JSON.stringify(target.connection);
        // Nothing is awaited between this lookup and `set`, so two requests that arrive together
        // can't create two watches.
        const watch = watches.get(key) ?? createPerformanceWatch(target.connection, providerOf(target), () => open(connection), history);
        watches.set(key, watch);
        return watch;
    }

    ipc.handle<PerformanceRequests>(PERFORMANCE_CHANNELS, {
        watch: {
            // `follow` settles only when the signal is aborted or reading fails, so the request
            // stays open while news is sent.
            lasting: async ({ signal, send }, connection) => (await watchOf(connection)).follow((news) => void send(news), signal),
        },
        readAll: async (connection) => (await watchOf(connection)).readAll(),
        keptPlan: {
            async lasting({ signal }, connection, statement) {
                const { keptPlan } = providerOf(await targetOf(connection));
                if (!keptPlan) {
                    return undefined;
                }
                const session = await open(connection, undefined, signal);
                try {
                    // Without `await`, `finally` would close the session while the query is still
                    // running.
                    return await keptPlan((query) => session.query(query, { signal }), statement);
                } finally {
                    await session.close();
                }
            },
        },
    });
}
