import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { FoundCalls, RecordSearch } from "../mcp-audit/activity.ts";

/** The question that the window shows before something is changed for the assistant. */
export interface Approval {
    id: string;
    client: string;
    /** Whether `client` is only a name that the program gives itself. */
    isOutside?: boolean;
    /** The conversation that the question belongs to. */
    session: string;
    /** A complete question, such as "Let the assistant change 412 rows of Webshop?" */
    title: string;
    /** Where the change would be made. */
    place: ShownPlace;
    /** Everything else that the user should know, as sentences: why they are asked, and the side effects. */
    notes: string;
    /** Everything that will run, one statement per item. */
    statements: string[];
    /** The engine whose SQL the statements are in; missing if they aren't SQL. */
    engine?: EngineId;
    /** The id of the connection; missing for other places. */
    connection?: string;
    database?: string;
    /** The label of the button that allows it, such as "Change 412 rows". */
    button: string;
    destroys?: boolean;
    /** Identifies all of this. The answer returns it, so that it can only apply to what was shown. */
    seal: string;
}

export interface ShownPlace {
    name: string;
    isProduction?: boolean;
    /** The server or the file, the database, the login. */
    facts: string[];
}

/** The state of the server for the Model Context Protocol. Its token is never included. */
export interface McpServerState {
    isOn: boolean;
    /** The port that the server uses, or will use. */
    port: number;
    /** The address for agents while the server is running. */
    address?: string;
    /** Why the server isn't running although it is switched on. */
    failure?: string;
    /** A program and its argument, for agents that can only reach servers by starting a program. */
    bridge: [string, string];
    /** Whether the record includes the values in statements. */
    keepsValues: boolean;
    /** Questions that are waiting for the user's answer. */
    approvals: Approval[];
}

export interface McpServerRequests {
    watch: () => Lasting<McpServerState>;
    /** Switches the server on or off, or moves it to another port. Missing settings stay as they are. */
    set: (changes: { isOn?: boolean; port?: number }) => void;
    answer: (approval: string, allowed: boolean, seal: string) => void;
    /** Returns the token for agents, to be copied to the clipboard. */
    token: () => string;
    /** Replaces the token. From then on, every agent needs the new one. */
    renewToken: () => void;
    keepValues: (isKept: boolean) => void;
    /** Sends what the assistant has done, now and after each call. */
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
