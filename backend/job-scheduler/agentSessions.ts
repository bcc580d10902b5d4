import { createTurns } from "../../desktop/turns.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { createKeptSessions, type KeptSessions } from "../sessions/keptSessions.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { askIn, type AskAgent } from "./mssql/agentRows.ts";

/** How long (ms) an unused session stays open. A hidden list asks the server nothing. */
const idleTime = 60_000;

/** An edited connection may lead to another server. */
const keyOf = (connection: SavedConnection): string => JSON.stringify(connection);

export interface AgentSurroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
}

type Task<Answer> = (ask: AskAgent, session: BackendSession) => Promise<Answer>;

/** The sessions in which the Agents of servers are read and changed. */
export interface AgentSessions {
    ask<Answer>(connection: string, task: Task<Answer>): Promise<Answer>;
    /**
     * Runs changes one after the other, in a separate session, so that a transaction only contains its own calls. Refuses if the connection
     * is read-only.
     */
    change<Answer>(connection: string, task: Task<Answer>): Promise<Answer>;
    /** Settles when the server responds in the session that reads, or immediately if there is no such session. */
    ping(connection: string): Promise<void>;
    /** Closes the sessions, so that the next question gets a new one. */
    renew(connection: string): Promise<void>;
}

export function createAgentSessions({ open, targetOf }: AgentSurroundings): AgentSessions {
    const sessions = createKeptSessions(idleTime);
    /** The keys of the sessions used last, by connection. */
    const asked = new Map<string, string>();
    const changes = createKeptSessions(idleTime);
    const turns = createTurns();

    function within<Answer>(kept: KeptSessions, saved: SavedConnection, connection: string, task: Task<Answer>): Promise<Answer> {
        const { engine, name } = saved;
        if (engine !== "mssql") {
            throw new Error(`${name} isn't a SQL Server, so it has no Agent.`);
        }
        return kept.within(
            keyOf(saved),
            async () => {
                if (keyOf((await targetOf(connection)).connection) !== keyOf(saved)) {
                    // A change that waited for its turn is meant for the server that the connection led to at the time.
                    throw new Error(`The connection ${name} has been changed in the meantime, so nothing was sent.`);
                }
                return open(connection);
            },
            (session) => task(askIn(session), session),
        );
    }

    return {
        async ask(connection, task) {
            const saved = (await targetOf(connection)).connection;
            asked.set(connection, keyOf(saved));
            return within(sessions, saved, connection, task);
        },
        async change(connection, task) {
            const saved = (await targetOf(connection)).connection;
            if (saved.readOnly) {
                throw new Error(`${saved.name} is read-only. Changing jobs needs a connection that isn't.`);
            }
            return turns.take(keyOf(saved), async () => within(changes, saved, connection, task));
        },
        ping: (connection) => sessions.ping(asked.get(connection) ?? ""),
        async renew(connection) {
            const key = keyOf((await targetOf(connection)).connection);
            await sessions.close(key);
            // A change that is already running keeps its session.
            await turns.take(key, () => changes.close(key));
        },
    };
}
