import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { Message } from "../sessions/engineSession.ts";

export interface ExecutionPlanRequests {
    /**
     * The plans that the server would follow for a statement now, as it writes them. They are asked for in the session of a
     * tab, which knows its temporary tables; nothing runs, and nothing stays behind. Errors are among the messages.
     */
    estimate: (owner: string, text: string) => Lasting<never, { plans: string[]; messages: Message[] }>;
}

export const EXECUTION_PLAN_CHANNELS = { estimate: "executionPlan:estimate" } as const satisfies Channels<ExecutionPlanRequests>;
