import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { Message } from "../sessions/engineSession.ts";

export interface ExecutionPlanRequests {
    /**
     * The estimated plans of a statement, in the server's own format. They are requested in the session of a tab, which knows its temporary
     * tables. Nothing is run, and nothing is left behind. Errors are among the messages.
     */
    estimate: (owner: string, text: string) => Lasting<never, { plans: string[]; messages: Message[] }>;
}

export const EXECUTION_PLAN_CHANNELS = { estimate: "executionPlan:estimate" } as const satisfies Channels<ExecutionPlanRequests>;
