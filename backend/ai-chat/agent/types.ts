/** What the chat shows, whichever agent speaks. */
export type AgentEvent =
    /** The name by which the agent goes on with this conversation. */
    | { kind: "started"; conversation: string }
    /** `continues` adds to the text before it. */
    | { kind: "text"; text: string; continues?: boolean }
    | { kind: "toolCall"; id: string; tool: string; input: Record<string, unknown> }
    /** `data` is the same as the text, for the tool's page. */
    | { kind: "toolResult"; id: string; text: string; data?: Record<string, unknown>; failed: boolean }
    /**
     * The last one. `isForgotten` when the agent no longer has the conversation that it was to go on with, `needsTerminal` when
     * the user has something to do in one.
     */
    | { kind: "ended"; failure?: string; isForgotten?: boolean; needsTerminal?: boolean };

export interface StreamParser {
    take(bytes: Uint8Array): AgentEvent[];
    /** What stood in a last line without an end. */
    end(): AgentEvent[];
}

export interface AgentTurn {
    /** What the agent is told, in parts that don't run into one another. */
    prompt: string[];
    /** The conversation to go on with; a new one unless given. */
    conversation?: string;
    /** Our tools, which are all that it may use. */
    tools: { address: string; token: string };
    /** Its working folder. It finds a conversation again only from the same one. */
    folder: string;
    signal: AbortSignal;
}

/** A command-line agent that the user has installed. */
export interface AgentAdapter {
    run(turn: AgentTurn): AsyncIterable<AgentEvent>;
}
