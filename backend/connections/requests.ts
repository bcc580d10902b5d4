import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { AssistantAccess, ConnectionSecrets, SavedConnection } from "./savedConnection.ts";

/** Asked when a connection is needed whose secrets the keyring doesn't have. */
export interface SecretQuestion {
    /** The connection's id. */
    connection: string;
    /** Why the user has to type them again. */
    why: string;
    password: boolean;
    /** The servers of its tunnel, by `tunnelServerName`, whose password or passphrase is missing. */
    tunnel: string[];
}

export interface ConnectionsState {
    connections: SavedConnection[];
    questions: SecretQuestion[];
    /** Why secrets are kept only until the program ends; absent where they lie in the system's keyring. */
    whyNoKeyring?: string;
    /** Why the saved connections can't be shown. */
    problem?: string;
}

export interface ConnectionRequests {
    /** Tells how things stand, then again after each change, until the window ends. */
    watch: () => Lasting<ConnectionsState>;
    /** Adds the connection, or changes the one with its id. Secrets that aren't given stay; an empty one is forgotten. */
    save: (connection: SavedConnection, secrets: ConnectionSecrets) => void;
    /** What the assistant may do there; null for nothing. */
    setAssistant: (id: string, access: AssistantAccess | null) => void;
    remove: (id: string) => void;
    /** Null when the user won't say: then what needed the connection fails. */
    answer: (connection: string, secrets: ConnectionSecrets | null) => void;
}

export const CONNECTION_CHANNELS = {
    watch: "connections:watch",
    save: "connections:save",
    setAssistant: "connections:set-assistant",
    remove: "connections:remove",
    answer: "connections:answer",
} as const satisfies Channels<ConnectionRequests>;
