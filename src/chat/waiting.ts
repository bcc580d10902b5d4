import { useShallow } from "zustand/react/shallow";
import type { Approval } from "../../backend/mcp-server/requests.ts";
import { useMcpServer } from "../assistant/mcpServer.ts";

/** Returns the changes that the chat's assistant is waiting for the user to allow. */
export const useWaiting = (chat: string): Approval[] =>
    useMcpServer(useShallow(({ server }) => server?.approvals.filter(({ session }) => session === chat) ?? []));
