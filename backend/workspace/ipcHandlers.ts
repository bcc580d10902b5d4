/*
 * Answers the workspace requests directly with the methods of a store in the `workspace` folder of
 * the user data.
 */
import { join } from "node:path";
import type { Ipc } from "../../desktop/ipc.ts";
import { WORKSPACE_CHANNELS, type WorkspaceRequests } from "./requests.ts";
import { createWorkspaceStore } from "./workspaceStore.ts";

export function registerWorkspaceIpcHandlers(ipc: Ipc, userData: string): void {
    ipc.handle<WorkspaceRequests>(WORKSPACE_CHANNELS, createWorkspaceStore(join(userData, "workspace")));
}
