/*
 * Connects the table designer's handlers to the desktop app's IPC, so each request on its channels
 * reaches `designer`.
 */
import type { Handlers } from "../../desktop/requests.ts";
import type { Ipc } from "../../desktop/ipc.ts";
import { TABLE_DESIGNER_CHANNELS, type TableDesignerRequests } from "./requests.ts";

export function registerTableDesignerIpcHandlers(ipc: Ipc, designer: Handlers<TableDesignerRequests>): void {
    ipc.handle<TableDesignerRequests>(TABLE_DESIGNER_CHANNELS, designer);
}
