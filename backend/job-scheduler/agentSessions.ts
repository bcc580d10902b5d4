import { createTurns } from "../../desktop/turns.ts";
import { explainedFailure } from "../connections/refusals.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { createKeptSessions, type KeptSessions } from "../sessions/keptSessions.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { askIn, type AskAgent } from "./mssql/agentRows.ts";

/** A hidden list asks nothing, and lets go of its session after this time (ms). */
const idleTime = 60_000;

/** A connection that was changed may lead to another server. */
const keyOf = (connection: SavedConnection): string => JSON.stringify(connection);

export interface AgentSurroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
}

type Task<Answer> = (ask: AskAgent, session: BackendSession) => Promise<Answer>;

/** The sessions in which the Agents of servers are asked and changed. */
export interface AgentSessions {
    ask<Answer>(connection: string, task: Task<Answer>): Promise<Answer>;
    /** One change after the other, in a session where nothing else happens: a transaction holds only its own calls. Refuses where the connection only reads. */
    change<Answer>(connection: string, task: Task<Answer>): Promise<Answer>;
    /** Settles when the server gives a sign of life in the session that reads; without one, at once. */
    ping(connection: string): Promise<void>;
    /** The next question gets a new session. */
    renew(connection: string): Promise<void>;
}

export function createAgentSessions({ open, targetOf }: AgentSurroundings): AgentSessions {
    const sessions = createKeptSessions(idleTime);
    /** The keys of the sessions that were asked last, by their connections. */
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
                    // What waited for its turn is meant for the server that it led to then.
                    throw new Error(`The connection ${name} has been changed meanwhile, so nothing was sent.`);
                }
                try {
                    return await open(connection);
                } catch (error) {
                    throw explainedFailure(engine, error);
                }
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
            // A change that is under way keeps its session.
            await turns.take(key, () => changes.close(key));
        },
    };
}
