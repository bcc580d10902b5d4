import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { askIn, type AskAgent } from "./mssql/agentRows.ts";

/** A hidden list asks nothing, and lets go of its session after this time (ms). */
const idleTime = 60_000;
/** What takes longer (ms) waits for somebody's lock in msdb. */
const patience = 30_000;

/** A connection that was changed may lead to another server. */
const keyOf = (connection: SavedConnection): string => JSON.stringify(connection);

export interface AgentSurroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
}

type Task<Answer> = (ask: AskAgent, session: BackendSession, signal: AbortSignal) => Promise<Answer>;

/** The sessions in which the Agents of servers are asked and changed, one for each connection. */
export interface AgentSessions {
    ask<Answer>(connection: string, task: Task<Answer>): Promise<Answer>;
    /** Refuses where the connection only reads. */
    change<Answer>(connection: string, task: Task<Answer>): Promise<Answer>;
    /** The next question gets a new session. */
    renew(connection: string): Promise<void>;
}

export function createAgentSessions({ open, targetOf }: AgentSurroundings): AgentSessions {
    const sessions = createKeptSessions(idleTime);

    async function ask<Answer>(connection: string, task: Task<Answer>): Promise<Answer> {
        const saved = (await targetOf(connection)).connection;
        const { engine, name } = saved;
        if (engine !== "mssql") {
            throw new Error(`${name} is no SQL Server, so it has no Agent.`);
        }
        return sessions.within(
            keyOf(saved),
            () => open(connection),
            async (session) => {
                const signal = AbortSignal.timeout(patience);
                try {
                    return await task(askIn(session, signal), session, signal);
                } catch (error) {
                    throw signal.aborted ? new Error(`The server gave no answer within ${patience / 1000} s.`) : error;
                }
            },
        );
    }

    return {
        ask,
        async change(connection, task) {
            const { name, readOnly } = (await targetOf(connection)).connection;
            if (readOnly) {
                throw new Error(`${name} only reads. Changing jobs needs a connection that may change something.`);
            }
            return ask(connection, task);
        },
        renew: async (connection) => sessions.close(keyOf((await targetOf(connection)).connection)),
    };
}
