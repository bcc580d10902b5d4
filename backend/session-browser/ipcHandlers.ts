import { setTimeout as wait } from "node:timers/promises";
import type { Ipc } from "../../desktop/ipc.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import { ownSessionNumbers } from "../sessions/sessionProcess.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { mssqlSessionProvider } from "./providers/mssqlSessionProvider.ts";
import { mysqlSessionProvider } from "./providers/mysqlSessionProvider.ts";
import { pgsqlSessionProvider } from "./providers/pgsqlSessionProvider.ts";
import { SESSION_BROWSER_CHANNELS, type BrowsedServer, type SessionBrowserRequests } from "./requests.ts";
import { rollingBack, type SessionProvider } from "./sessionProvider.ts";
import type { BrowsedEngine, SessionName } from "./sessionTypes.ts";

/** How long (ms) an unused session stays open. A hidden list asks the server nothing. */
const idleTime = 60_000;
/** How long (ms) a server may take to answer. */
const patience = 30_000;

const providers = {
    mssql: mssqlSessionProvider,
    mysql: mysqlSessionProvider,
    pgsql: pgsqlSessionProvider,
} satisfies Record<BrowsedEngine, SessionProvider>;

/** An edited connection may lead to another server, where the same number is a different session. */
const keyOf = ({ connection }: Target, { database }: BrowsedServer): string => JSON.stringify([connection, database]);

const nameOf = ({ connection, database }: BrowsedServer): string => JSON.stringify([connection, database]);

/** Pauses (ms) between checks whether an ended session has gone. After the last one it is reported as still ending. */
const leave = [50, 200, 500, 1000, 2000];

/** Whether an ended session has gone. A session that has changed a lot needs about as long to roll that back. */
async function isGone(provider: SessionProvider, ask: AskRows, { id, started }: SessionName): Promise<boolean> {
    for (const pause of leave) {
        await wait(pause);
        const session = (await provider.list(ask)).sessions.find((other) => other.id === id && other.started === started);
        if (!session || session.waitsFor?.startsWith(rollingBack)) {
            return !session;
        }
    }
    return false;
}

interface Surroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
}

export function registerSessionBrowserIpcHandlers(ipc: Pick<Ipc, "handle">, { open, targetOf }: Surroundings): void {
    const sessions = createKeptSessions(idleTime);
    /** The keys of the sessions used last, so that a ping doesn't have to look up the connection's target, which costs far more. */
    const asked = new Map<string, string>();

    async function ask<Answer>(
        server: BrowsedServer,
        question: (provider: SessionProvider, ask: AskRows, connection: SavedConnection) => Promise<Answer>,
    ): Promise<Answer> {
        const target = await targetOf(server.connection);
        const { connection } = target;
        const provider = (providers as Partial<Record<string, SessionProvider>>)[connection.engine];
        if (!provider) {
            throw new Error(`Sessions can't be shown for ${connection.name}.`);
        }
        const key = keyOf(target, server);
        asked.set(nameOf(server), key);
        return sessions.within(
            key,
            async () => {
                const session = await open(server.connection, server.database);
                await (provider.begin && session.query(provider.begin).catch(() => {}));
                return session;
            },
            async (session) => {
                const signal = AbortSignal.timeout(patience);
                try {
                    return await question(provider, (statement) => session.rows(statement, { signal }), connection);
                } catch (error) {
                    throw signal.aborted ? new Error(`The server didn't answer within ${patience / 1000} s.`) : error;
                }
            },
        );
    }

    ipc.handle<SessionBrowserRequests>(SESSION_BROWSER_CHANNELS, {
        async read(server, isAnew) {
            if (isAnew) {
                await sessions.close(keyOf(await targetOf(server.connection), server));
            }
            return ask(server, async (provider, rows, connection) => {
                const { sessions, ...list } = await provider.list(rows);
                const ours = ownSessionNumbers(connection);
                return { ...list, sessions: sessions.map((session) => (ours.has(session.id) ? { ...session, isOurs: true } : session)) };
            });
        },
        ping: (server) => sessions.ping(asked.get(nameOf(server)) ?? ""),
        details: (server, session) => ask(server, (provider, rows) => provider.details(rows, session)),
        async plan(server, session) {
            const plan = await ask(server, (provider, rows) => provider.plan?.(rows, session) ?? Promise.resolve(undefined));
            if (plan === undefined) {
                throw new Error(`Session ${session.id} isn't running a statement that has a plan.`);
            }
            return plan;
        },
        async end(server, session, what) {
            const { name, readOnly } = (await targetOf(server.connection)).connection;
            if (readOnly) {
                throw new Error(`${name} is read-only. Ending a session needs a connection that isn't.`);
            }
            return ask(server, async (provider, rows) => {
                const ended = await provider.end(rows, session, what);
                if (ended.is !== "ended" || what !== "session") {
                    return ended;
                }
                // The session has ended, whether or not the server can still list its sessions.
                return (await isGone(provider, rows, session).catch(() => true)) ? ended : { is: "ending" };
            });
        },
    });
}
