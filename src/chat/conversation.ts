import type { AgentEvent } from "../../backend/ai-chat/agent/types.ts";

export interface ToolCall {
    kind: "call";
    id: string;
    tool: string;
    input: Record<string, unknown>;
    /** Missing while the call is running. `data` is for the tool's page. */
    result?: { text: string; data?: Record<string, unknown>; failed: boolean };
}

export type Entry =
    | { kind: "question"; text: string }
    | { kind: "answer"; text: string }
    | ToolCall
    /** Why an answer is incomplete. */
    | { kind: "end"; text: string; failed: boolean; needsTerminal?: boolean };

export interface Conversation {
    entries: Entry[];
    /** The id with which the agent can continue the conversation. */
    agentId?: string;
    /** Whether the agent is answering; in a saved conversation, whether it was. */
    isAnswering: boolean;
}

export const emptyConversation: Conversation = { entries: [], isAnswering: false };

/** In characters. A longer result isn't saved in full, but its query can run again. */
const longestKept = 500_000;

function keep(text: string, data: Record<string, unknown> | undefined): { text: string; data?: Record<string, unknown> } {
    return data && JSON.stringify(data).length <= longestKept ? { text: "", data } : { text: text.slice(0, longestKept) };
}

export function end(conversation: Conversation, text?: string, failed = false, needsTerminal?: boolean): Conversation {
    return {
        ...conversation,
        isAnswering: false,
        entries: text === undefined ? conversation.entries : [...conversation.entries, { kind: "end", text, failed, needsTerminal }],
    };
}

/** Returns the conversation with the agent's latest event. */
export function follow(conversation: Conversation, event: AgentEvent): Conversation {
    const { entries } = conversation;
    switch (event.kind) {
        case "started":
            return { ...conversation, agentId: event.conversation };
        case "text": {
            const last = entries.at(-1);
            return {
                ...conversation,
                entries:
                    event.continues && last?.kind === "answer"
                        ? entries.with(entries.length - 1, { ...last, text: last.text + event.text })
                        : [...entries, { kind: "answer", text: event.text }],
            };
        }
        case "toolCall":
            return { ...conversation, entries: [...entries, { kind: "call", id: event.id, tool: event.tool, input: event.input }] };
        case "toolResult":
            return {
                ...conversation,
                entries: entries.map((entry) =>
                    entry.kind === "call" && entry.id === event.id
                        ? { ...entry, result: { ...keep(event.text, event.data), failed: event.failed } }
                        : entry,
                ),
            };
        case "ended":
            return end(
                event.isForgotten ? { ...conversation, agentId: undefined } : conversation,
                event.failure,
                true,
                event.needsTerminal,
            );
    }
}
