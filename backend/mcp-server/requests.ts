import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { FoundCalls, RecordSearch } from "../mcp-audit/activity.ts";

/** What the user is asked in the window before something is changed for the assistant. */
export interface Approval {
    id: string;
    client: string;
    /** That name is only what a program calls itself. */
    isOutside?: boolean;
    /** The conversation that it comes from. */
    session: string;
    /** A whole question: "Let the assistant change 412 rows of Webshop?" */
    title: string;
    /** Where it happens, as a sentence. */
    where: string;
    /** The very text that will run. */
    text: string;
    /** The id of the connection that it runs on; nothing for other places. */
    connection?: string;
    database?: string;
    /** What the button says that allows it: "Change 412 rows". */
    button: string;
    destroys?: boolean;
}

/** How the server of the Model Context Protocol stands. Its token is never among it. */
export interface McpServerState {
    isOn: boolean;
    /** The one that it listens at, or will. */
    port: number;
    /** Where agents reach it, while it runs. */
    address?: string;
    /** Why it doesn't run although it is switched on. */
    failure?: string;
    /** A program and its argument, for agents that reach servers only by starting one. */
    bridge: [string, string];
    /** Whether the record keeps the values in statements. */
    keepsValues: boolean;
    /** What waits for the user's answer. */
    approvals: Approval[];
}

export interface McpServerRequests {
    watch: () => Lasting<McpServerState>;
    /** Switches it on or off; a server that runs at another port moves. */
    set: (isOn: boolean, port: number) => void;
    answer: (approval: string, allowed: boolean) => void;
    /** The token that agents need, for the clipboard. */
    token: () => string;
    /** Every agent needs the new one from now on. */
    renewToken: () => void;
    keepValues: (isKept: boolean) => void;
    /** What the assistant did, now and after each call. */
    record: (search: RecordSearch) => Lasting<FoundCalls>;
}

export const MCP_SERVER_CHANNELS = {
    watch: "mcp-server:watch",
    set: "mcp-server:set",
    answer: "mcp-server:answer",
    token: "mcp-server:token",
    renewToken: "mcp-server:renew-token",
    keepValues: "mcp-server:keep-values",
    record: "mcp-server:record",
} as const satisfies Channels<McpServerRequests>;
