/*
 * Passes the explorer's request handlers to the desktop's IPC, together with the list of channels
 * that they answer.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { TABLE_EXPLORER_CHANNELS, type TableExplorerRequests } from "./requests.ts";

export function registerTableExplorerIpcHandlers(ipc: Ipc, explorer: Handlers<TableExplorerRequests>): void {
    ipc.handle<TableExplorerRequests>(TABLE_EXPLORER_CHANNELS, explorer);
}
