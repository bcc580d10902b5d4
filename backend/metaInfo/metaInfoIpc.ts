import type { Ipc } from "../../desktop/ipc.ts";
import { askCatalog } from "../catalogQuery.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { databaseQueries } from "./schemaNames.ts";
import type { MetaInfoStore } from "./metaInfoStore.ts";
import { META_INFO_CHANNELS, type MetaInfoRequests } from "./requests.ts";

export function registerMetaInfoIpcHandlers(ipc: Ipc, store: MetaInfoStore, connections: ConnectionStore, sessions: Sessions): void {
    connections.onChange(async () => {
        const { connections: saved } = await connections.state();
        await store.keepOnly(saved.map(({ id }) => id));
    });
    ipc.handle<MetaInfoRequests>(META_INFO_CHANNELS, {
        databases: {
            async lasting({ signal }, connection) {
                const { engine } = (await connections.target(connection)).connection;
                const query = databaseQueries[engine];
                if (!query) {
                    return [];
                }
                const session = await sessions.open(connection, undefined, signal);
                try {
                    const rows = await askCatalog((statement) => session.rows(statement, { signal }), query);
                    return rows.filter(({ mayOpen }) => mayOpen === "1" || mayOpen === "true").map(({ name }) => name);
                } finally {
                    await session.close();
                }
            },
        },
        watch: {
            lasting: ({ signal, send }, connection, database) =>
                new Promise<void>((resolve) => {
                    const stop = store.watch(connection, database, (state) => void send(state));
                    signal.addEventListener("abort", () => {
                        stop();
                        resolve();
                    });
                }),
        },
        renew: (connection, database) => store.renew(connection, database),
        objects: (connection, database, names) => store.objects(connection, database, names),
    });
}
