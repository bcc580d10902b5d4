/*
 * Passes the handlers of the clone runs to `ipc.handle` unchanged, under the channels from
 * `DATABASE_CLONE_CHANNELS`.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { CloneRuns } from "./cloneRuns.ts";
import { DATABASE_CLONE_CHANNELS, type DatabaseCloneRequests } from "./requests.ts";

export function registerDatabaseCloneIpcHandlers(ipc: Ipc, { handlers }: CloneRuns): void {
    ipc.handle<DatabaseCloneRequests>(DATABASE_CLONE_CHANNELS, handlers);
}
