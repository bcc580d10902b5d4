import { create } from "zustand";
import { MCP_SERVER_CHANNELS, type Approval, type McpServerRequests, type McpServerState } from "../../backend/mcp-server/requests.ts";
import { backend } from "../backend/index.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { openScript } from "../objectTree/openObject.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { activateTab, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { questionOf } from "./ApprovalView.tsx";

export const mcpServerRequests = backend.client<McpServerRequests>(MCP_SERVER_CHANNELS);

/** The state of the server for agents, as reported by the back end. Null until the first report. */
export const useMcpServer = create<{ server: McpServerState | null }>(() => ({ server: null }));

const asked = new Map<string, AbortController>();

/** Returns the other questions from the same program. */
const othersOf = ({ id, client, session }: Approval): Approval[] =>
    useMcpServer.getState().server?.approvals.filter((one) => one.id !== id && one.client === client && one.session === session) ?? [];

/** There is no "don't ask again": each answer applies only to the text that is shown. */
async function put(approval: Approval, signal: AbortSignal): Promise<void> {
    const { id, seal, statements, connection: on, database, button, destroys } = approval;
    const connection = connectionOf(on);
    const choice = await ask({
        ...questionOf(approval),
        stay: "Don't run",
        choices: [
            ...(othersOf(approval).length > 0 ? [{ id: "none", label: "Refuse all its questions" } as const] : []),
            ...(connection ? [{ id: "script", label: "Open in a script" } as const] : []),
            { id: "run", label: button, kind: destroys ? "danger" : "next" },
        ],
        signal,
        isForeign: true,
    });
    if (signal.aborted) {
        // The caller is no longer waiting for an answer.
        return;
    }
    const refused = choice === "none" ? othersOf(approval) : [];
    await mcpServerRequests.answer(id, choice === "run", seal);
    await Promise.all(refused.map((one) => mcpServerRequests.answer(one.id, false, one.seal)));
    if (choice === "script" && connection) {
        openScript({ connection, database }, statements.join(";\n"));
    }
}

/** Asks the user, unless the question is already shown. */
export function showApproval(approval: Approval): void {
    if (!asked.has(approval.id)) {
        const question = new AbortController();
        asked.set(approval.id, question);
        put(approval, question.signal).catch((error: Error) => tell(error.message, { failed: true }));
    }
}

const told = new Set<string>();

/**
 * A question from the chat is shown in its conversation, so that no dialog takes the keyboard focus from someone who is working elsewhere.
 */
function leaveInChat({ id, session, title }: Approval): boolean {
    const { getTab, activeId } = useWorkspaceStore.getState();
    if (getTab(session)?.kind !== "chat") {
        return false;
    }
    if (!told.has(id) && activeId !== session) {
        tell(title, { action: { label: "Show the chat", run: () => activateTab(session) } });
    }
    told.add(id);
    return true;
}

function follow(server: McpServerState): void {
    useMcpServer.setState({ server });
    for (const [id, question] of asked) {
        if (!server.approvals.some((approval) => approval.id === id)) {
            question.abort();
            asked.delete(id);
        }
    }
    server.approvals.filter((approval) => !leaveInChat(approval)).forEach(showApproval);
}

/** Follows the server, and asks the user about everything that the assistant may not do by itself. */
export function followMcpServer(): void {
    mcpServerRequests
        .watch()
        .onPart(follow)
        // The request ends only when the back end does, and the window reports that itself.
        .catch(() => {});
}
