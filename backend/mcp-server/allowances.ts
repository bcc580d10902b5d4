import type { AssistantGate, AssistantPlace } from "./assistantGate.ts";
import type { ToolCall } from "./toolTable.ts";

interface Question {
    /** A complete question. */
    title: string;
    /** Why it is asked, as a sentence. */
    where: string;
    /** What will be read, as the user sees it. */
    shown: string;
}

/**
 * For reading that no setting covers. The user allows it once per conversation, or each time if the protocol doesn't distinguish
 * conversations.
 */
export interface Allowances {
    read<Answer>(
        place: Omit<AssistantPlace, "assistant">,
        call: ToolCall,
        question: Question,
        work: () => Promise<Answer>,
    ): Promise<Answer>;
    /** Allows reading something that the assistant has just created itself. */
    allow(place: Pick<AssistantPlace, "id">, call: ToolCall): void;
}

const keyOf = ({ id }: Pick<AssistantPlace, "id">, { client, session }: ToolCall): string => JSON.stringify([client, session, id]);

export function createAllowances(gate: AssistantGate): Allowances {
    const allowed = new Set<string>();
    const allow: Allowances["allow"] = (place, call) => void (call.session && allowed.add(keyOf(place, call)));
    return {
        allow,
        async read(place, call, question, work) {
            if (allowed.has(keyOf(place, call))) {
                return gate.read({ ...place, assistant: "read" }, call, {}, async () => ({ answer: await work() }));
            }
            const change = { ...question, button: "Let it read", text: `Read ${place.name}`, isQuery: true };
            return gate.change({ ...place, assistant: "ask" }, call, change, async () => {
                allow(place, call);
                return { answer: await work() };
            });
        },
    };
}
