/*
 * Answers the channels for alerts and operators by asking the provider through the sessions it is
 * given. Both handlers use `agents.ask`, as they only read.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { AgentSessions } from "./agentSessions.ts";
import { mssqlAgentProvider } from "./providers/mssqlAgentProvider.ts";
import { ALERT_CHANNELS, type AlertRequests } from "./requests.ts";

export function registerJobSchedulerAlertHandlers(ipc: Pick<Ipc, "handle">, agents: AgentSessions): void {
    ipc.handle<AlertRequests>(ALERT_CHANNELS, {
        alerts: (connection) => agents.ask(connection, mssqlAgentProvider.alerts),
        operators: (connection) => agents.ask(connection, mssqlAgentProvider.operators),
    });
}
