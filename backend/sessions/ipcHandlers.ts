/*
 * Connects the session channels to the handlers of the given sessions, with `SessionRequests` as
 * their common type.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import { SESSION_CHANNELS, type SessionRequests } from "./requests.ts";
import type { Sessions } from "./sessions.ts";

export function registerSessionIpcHandlers(ipc: Ipc, sessions: Sessions): void {
    ipc.handle<SessionRequests>(SESSION_CHANNELS, sessions.handlers);
}
