/*
 * Passes requests for an estimated execution plan to the sessions, with the owner, the text and a
 * signal that can cancel them.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { EXECUTION_PLAN_CHANNELS, type ExecutionPlanRequests } from "./requests.ts";

export function registerExecutionPlanIpcHandlers(ipc: Ipc, sessions: Sessions): void {
    ipc.handle<ExecutionPlanRequests>(EXECUTION_PLAN_CHANNELS, {
        estimate: { lasting: ({ signal }, owner, text) => sessions.explain(owner, text, signal) },
    });
}
