import type { AssistantGate, AssistantPlace } from "./assistantGate.ts";
import type { ToolCall } from "./toolTable.ts";

interface Question {
    /** A whole question. */
    title: string;
    /** Why it is asked, as a sentence. */
    where: string;
    /** What will be read. */
    shown: string;
}

/**
 * Lets the assistant read what no switch of the user's stands for: they allow it once in a conversation, and each time where the
 * protocol tells no conversation from another.
 */
export interface Allowances {
    read<Answer>(
        place: Omit<AssistantPlace, "assistant">,
        call: ToolCall,
        question: Question,
        work: () => Promise<Answer>,
    ): Promise<Answer>;
    /** For what the assistant has just made itself. */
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
