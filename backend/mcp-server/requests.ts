import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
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
    /** Where it happens. */
    place: ShownPlace;
    /** What else must be known, as sentences: why it is asked, what runs along. */
    notes: string;
    /** All that will run, each statement for itself. */
    statements: string[];
    /** The language of the statements; nothing for what is no SQL. */
    engine?: EngineId;
    /** The id of the connection that it runs on; nothing for other places. */
    connection?: string;
    database?: string;
    /** What the button says that allows it: "Change 412 rows". */
    button: string;
    destroys?: boolean;
    /** Stands for all of this. The answer gives it back, so it can only be for what was shown. */
    seal: string;
}

export interface ShownPlace {
    name: string;
    isProduction?: boolean;
    /** The server or the file, the database, the login. */
    facts: string[];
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
    /** Switches it on or off; a server that runs at another port moves. What isn't given stays. */
    set: (changes: { isOn?: boolean; port?: number }) => void;
    answer: (approval: string, allowed: boolean, seal: string) => void;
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
