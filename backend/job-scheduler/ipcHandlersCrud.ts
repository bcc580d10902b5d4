/*
 * Serves the channels for reading, saving and changing jobs. Questions use `agents.ask`; both
 * writing handlers use `agents.change`, which supplies the session for their calls.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { AgentSessions } from "./agentSessions.ts";
import { mssqlAgentProvider } from "./providers/mssqlAgentProvider.ts";
import { JOB_CRUD_CHANNELS, type JobCrudRequests } from "./requests.ts";

export function registerJobSchedulerCrudHandlers(ipc: Pick<Ipc, "handle">, agents: AgentSessions): void {
    ipc.handle<JobCrudRequests>(JOB_CRUD_CHANNELS, {
        read: (connection, job) => agents.ask(connection, (ask) => mssqlAgentProvider.read(ask, job)),
        offers: (connection) => agents.ask(connection, mssqlAgentProvider.offers),
        // Saving needs `ask` too, since the job on the server is compared with `known`.
        save: (connection, known, calls) =>
            agents.change(connection, (ask, session) => mssqlAgentProvider.save(session, ask, known, calls)),
        change: (connection, calls) => agents.change(connection, (_, session) => mssqlAgentProvider.call(session, calls)),
    });
}
