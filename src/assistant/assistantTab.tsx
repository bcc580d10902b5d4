import { lazy } from "react";
import type { TabKind } from "../tabs/tabKind.ts";
import { isAgentId, type AgentId } from "./agents.ts";
import { useMcpServer } from "./mcpServer.ts";

export interface AssistantState {
    /** The agent whose settings are shown. */
    agent: AgentId;
}

const AssistantPage = lazy(() => import("./AssistantPage.tsx"));

export const assistantTab: TabKind<AssistantState> = {
    name: "Assistant",
    icon: "assistant",
    // There is only one such tab, which a command opens.
    beginnings: [],
    restore(stored) {
        const { agent } = (stored ?? {}) as { agent?: unknown };
        return { agent: isAgentId(agent) ? agent : "claude" };
    },
    useSigns() {
        const server = useMcpServer((state) => state.server);
        return { place: server?.address ? "On" : "Off", ...(server?.failure !== undefined && { mark: "failed" }) };
    },
    render: (props) => <AssistantPage {...props} />,
};
