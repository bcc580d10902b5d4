import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { AgentEvent } from "./agent/types.ts";

export interface ChatMessage {
    /** The id of the chat. */
    chat: string;
    text: string;
    /** The connection that the conversation is about. */
    connection?: string;
    database?: string;
    /** The agent's id for the conversation, once it has started. */
    conversation?: string;
}

export interface ChatRequests {
    /** Sends the message to the agent. The answer arrives in parts. Cancelling stops the agent. */
    send: (message: ChatMessage) => Lasting<AgentEvent>;
    /** Calls a tool for the page of a result. The page is allowed no more than the assistant. */
    callTool: (chat: string, tool: string, given: Record<string, unknown>) => Lasting<never, Record<string, unknown>>;
}

export const CHAT_CHANNELS = { send: "ai-chat:send", callTool: "ai-chat:call-tool" } as const satisfies Channels<ChatRequests>;
