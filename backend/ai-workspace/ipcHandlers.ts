import type { AppWindow } from "../../desktop/appWindow.ts";
import type { Ipc } from "../../desktop/ipc.ts";
import { watchState } from "../watchState.ts";
import type { AiWorkspace } from "./aiWorkspace.ts";
import { AI_WORKSPACE_CHANNELS, type AiWorkspaceRequests } from "./requests.ts";

const windowGone = new AbortController();

/** Aborts when the program's window closes. After that, no server is asked for the files. */
export const untilWindowGone = windowGone.signal;

export function setMainWindow(window: Pick<AppWindow, "closed">): void {
    void window.closed.then(() => windowGone.abort());
}

export function registerAiWorkspaceIpcHandlers(ipc: Pick<Ipc, "handle">, { state, onChange, choose }: AiWorkspace): void {
    ipc.handle<AiWorkspaceRequests>(AI_WORKSPACE_CHANNELS, { watch: watchState(state, onChange), choose });
}
