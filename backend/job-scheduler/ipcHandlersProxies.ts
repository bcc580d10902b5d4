/*
 * Answers the channel for proxies by asking the provider through the sessions it is given, which
 * the other registrations share.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { AgentSessions } from "./agentSessions.ts";
import { mssqlAgentProvider } from "./providers/mssqlAgentProvider.ts";
import { PROXY_CHANNELS, type ProxyRequests } from "./requests.ts";

export function registerJobSchedulerProxyHandlers(ipc: Pick<Ipc, "handle">, agents: AgentSessions): void {
    ipc.handle<ProxyRequests>(PROXY_CHANNELS, {
        proxies: (connection) => agents.ask(connection, mssqlAgentProvider.proxies),
    });
}
