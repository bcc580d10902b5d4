/** An event that the chat can show, whichever agent sends it. */
export type AgentEvent =
    /** The id with which the agent can continue this conversation. */
    | { kind: "started"; conversation: string }
    /** With `continues`, the text is added to the previous one. */
    | { kind: "text"; text: string; continues?: boolean }
    | { kind: "toolCall"; id: string; tool: string; input: Record<string, unknown> }
    /** `data` contains the same result for the tool's page. */
    | { kind: "toolResult"; id: string; text: string; data?: Record<string, unknown>; failed: boolean }
    /**
     * The last event. `isForgotten` means that the agent no longer has the conversation that it should continue, `needsTerminal` that the
     * user must do something in a terminal.
     */
    | { kind: "ended"; failure?: string; isForgotten?: boolean; needsTerminal?: boolean };

export interface StreamParser {
    take(bytes: Uint8Array): AgentEvent[];
    /** Returns the events of a last line without a line ending. */
    end(): AgentEvent[];
}

export interface AgentTurn {
    /** The parts of the prompt, which are separated from each other. */
    prompt: string[];
    /** The conversation to continue; missing for a new one. */
    conversation?: string;
    /** Our tools, the only ones that the agent may use. */
    tools: { address: string; token: string };
    /** The working folder. The agent can continue a conversation only from the same folder. */
    folder: string;
    signal: AbortSignal;
}

/** A command-line agent that the user has installed. */
export interface AgentAdapter {
    run(turn: AgentTurn): AsyncIterable<AgentEvent>;
}
