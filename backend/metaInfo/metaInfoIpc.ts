/*
 * Answers requests about the structure of databases that arrive over IPC. Names of databases,
 * indexes and an object's current text are asked from the server, in a session that is opened for
 * that one request and closed after it. The other answers come from the store, which all requests
 * share. The store is also told which connections are still saved, once at the start and again
 * when they change.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { QueryResult } from "../sessions/engineSession.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { readCurrentText } from "./currentText.ts";
import { databaseQueries } from "./schemaNames.ts";
import { readTableIndexes } from "./tableIndexes.ts";
import type { MetaInfoStore } from "./metaInfoStore.ts";
import { META_INFO_CHANNELS, type MetaInfoRequests } from "./requests.ts";

/** How long to wait for an object's current text (ms). The known one is shown otherwise. */
const textPatience = 5000;

export function registerMetaInfoIpcHandlers(ipc: Ipc, store: MetaInfoStore, connections: ConnectionStore, sessions: Sessions): void {
    const keepOnlySaved = async (): Promise<void> => store.keepOnly((await connections.state()).connections);
    void keepOnlySaved();
    connections.onChange(keepOnlySaved);
    async function within<Answer>(
        connection: string,
        database: string | undefined,
        signal: AbortSignal,
        work: (session: BackendSession) => Promise<Answer>,
    ): Promise<Answer> {
        const session = await sessions.open(connection, database, signal);
        try {
            // Without await here, the session would be closed while the work is still running.
            return await work(session);
        } finally {
            // Also runs when the work fails or is aborted. The answer is passed on after the
            // session has closed.
            await session.close();
        }
    }
    /** Runs one query of our own and returns its result. */
    const ask = (connection: string, database: string | undefined, signal: AbortSignal, statement: Statement): Promise<QueryResult> =>
        within(connection, database, signal, async (session) => {
            const { results } = await session.query(statement, { signal });
            // A statement without a result counts as an empty one, so callers can read the rows
            // without a check.
            return results[0] ?? { columns: [], rows: [] };
        });

    ipc.handle<MetaInfoRequests>(META_INFO_CHANNELS, {
        databases: {
            async lasting({ signal }, connection) {
                const { engine } = (await connections.target(connection)).connection;
                const query = databaseQueries[engine];
                if (!query) {
                    // An engine without such a query gets an empty list, and no session is opened.
                    return [];
                }
                const { rows } = await ask(connection, undefined, signal, { text: query.text });
                // The second column tells whether the database may be opened, and both spellings
                // of true count: the rows ["a", "1"] and ["b", "0"] give ["a"].
                return rows.filter(([, mayOpen]) => mayOpen === "1" || mayOpen === "true").map(([name]) => String(name));
            },
        },
        indexes: {
            async lasting({ signal }, connection, database, table) {
                const { engine } = (await connections.target(connection)).connection;
                return readTableIndexes(engine, (statement) => ask(connection, database, signal, statement), table);
            },
        },
        currentText: {
            async lasting({ signal }, connection, database, object) {
                const { engine } = (await connections.target(connection)).connection;
                // The same limited signal goes to opening the session and to the queries, so the
                // time for connecting counts too.
                const limit = withTimeLimit(signal, textPatience);
                return within(connection, database, limit, (session) =>
                    readCurrentText(engine, (statement) => session.rows(statement, { signal: limit }), object, session.server),
                );
            },
        },
        watch: {
            lasting: ({ signal, send }, connection, database, mayConnect) =>
                new Promise<void>((resolve) => {
                    const stop = store.watch(connection, database, mayConnect, (state) => void send(state));
                    // Nothing else settles this promise, so the request lasts until it is aborted,
                    // and the store sends its states until then.
                    signal.addEventListener("abort", () => {
                        stop();
                        resolve();
                    });
                }),
        },
        renew: (connection, database) => store.renew(connection, database),
        readAnew: {
            lasting: ({ signal }, connection, database) =>
                new Promise((resolve, reject) => {
                    // The store doesn't receive the signal, so an abort ends just the wait of this
                    // request. Whatever the reading returns later is ignored, since the promise is
                    // already settled.
                    signal.addEventListener("abort", () => reject(signal.reason as Error));
                    store.readAnew(connection, database).then(resolve, reject);
                }),
        },
        objects: (connection, database, names) => store.objects(connection, database, names),
        columnValues: (connection, database, table, column) => store.columnValues(connection, database, table, column),
    });
}
