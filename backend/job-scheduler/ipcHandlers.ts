/*
 * Connects the job scheduler's IPC channels to the SQL Server Agent provider. One sessions object
 * is created here and handed to the three other registrations, so that all of them work on the
 * same sessions. Questions go through `agents.ask`, while starting and stopping a job go through
 * `agents.change`.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import { createAgentSessions, type AgentSurroundings } from "./agentSessions.ts";
import { registerJobSchedulerAlertHandlers } from "./ipcHandlersAlerts.ts";
import { registerJobSchedulerCrudHandlers } from "./ipcHandlersCrud.ts";
import { registerJobSchedulerProxyHandlers } from "./ipcHandlersProxies.ts";
import type { AgentCall } from "./mssql/agentCalls.ts";
import { mssqlAgentProvider } from "./providers/mssqlAgentProvider.ts";
import { JOB_SCHEDULER_CHANNELS, type JobSchedulerRequests } from "./requests.ts";

export function registerJobSchedulerIpcHandlers(ipc: Pick<Ipc, "handle">, surroundings: AgentSurroundings): void {
    const agents = createAgentSessions(surroundings);
    // The provider takes a list of calls, so a single one is wrapped.
    const call = (connection: string, one: AgentCall): Promise<void> =>
        agents.change(connection, (_, session) => mssqlAgentProvider.call(session, [one]));

    ipc.handle<JobSchedulerRequests>(JOB_SCHEDULER_CHANNELS, {
        async list(connection, isAnew) {
            // The renewal is awaited first; if it fails, no list is asked for.
            if (isAnew) {
                await agents.renew(connection);
            }
            return agents.ask(connection, mssqlAgentProvider.list);
        },
        ping: agents.ping,
        history: (connection, job) => agents.ask(connection, (ask) => mssqlAgentProvider.history(ask, job)),
        start: (connection, job, step) =>
            call(connection, {
                does: "change",
                procedure: "sp_start_job",
                values: { job_name: job, ...(step !== undefined && { step_name: step }) },
            }),
        stop: (connection, job) => call(connection, { does: "change", procedure: "sp_stop_job", values: { job_name: job } }),
    });
    registerJobSchedulerCrudHandlers(ipc, agents);
    registerJobSchedulerAlertHandlers(ipc, agents);
    registerJobSchedulerProxyHandlers(ipc, agents);
}
