import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { AgentEvent } from "./agent/types.ts";

export interface ChatMessage {
    /** The chat's own id. */
    chat: string;
    text: string;
    /** What the conversation is about. */
    connection?: string;
    database?: string;
    /** What the agent calls the conversation, once it has begun. */
    conversation?: string;
}

export interface ChatRequests {
    /** Gives the message to the agent; its answer comes in parts. Cancelling stops the agent. */
    send: (message: ChatMessage) => Lasting<AgentEvent>;
    /** What the page of a tool's result asks for. It is allowed no more than the assistant. */
    callTool: (chat: string, tool: string, given: Record<string, unknown>) => Lasting<never, Record<string, unknown>>;
}

export const CHAT_CHANNELS = { send: "ai-chat:send", callTool: "ai-chat:call-tool" } as const satisfies Channels<ChatRequests>;
