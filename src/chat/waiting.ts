import { useShallow } from "zustand/react/shallow";
import type { Approval } from "../../backend/mcp-server/requests.ts";
import { useMcpServer } from "../assistant/mcpServer.ts";

/** What the chat's assistant wants to change and waits for. */
export const useWaiting = (chat: string): Approval[] =>
    useMcpServer(useShallow(({ server }) => server?.approvals.filter(({ session }) => session === chat) ?? []));
