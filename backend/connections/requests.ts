import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { AssistantAccess, ConnectionSecrets, SavedConnection } from "./savedConnection.ts";

/** A question to the user, for a connection whose secrets aren't in the keyring. */
export interface SecretQuestion {
    /** The connection's id. */
    connection: string;
    /** Why the user has to type the secrets again. */
    why: string;
    password: boolean;
    /** The SSH servers, by `tunnelServerName`, whose password or passphrase is missing. */
    tunnel: string[];
}

export interface ConnectionsState {
    connections: SavedConnection[];
    questions: SecretQuestion[];
    /** Why secrets are kept only until the program ends; undefined if they are stored in the system's keyring. */
    whyNoKeyring?: string;
    /** Why the saved connections can't be shown. */
    problem?: string;
}

export interface ConnectionRequests {
    /** Reports the current state, then again after each change, until the window ends. */
    watch: () => Lasting<ConnectionsState>;
    /** Adds the connection, or changes the one with its id. Omitted secrets stay; an empty string removes one. */
    save: (connection: SavedConnection, secrets: ConnectionSecrets) => void;
    /** Sets what the assistant may do with the connection; null for nothing. */
    setAssistant: (id: string, access: AssistantAccess | null) => void;
    remove: (id: string) => void;
    /** Answers the question for a secret. Null means that the user declined: then the waiting calls fail. */
    answer: (connection: string, secrets: ConnectionSecrets | null) => void;
}

export const CONNECTION_CHANNELS = {
    watch: "connections:watch",
    save: "connections:save",
    setAssistant: "connections:set-assistant",
    remove: "connections:remove",
    answer: "connections:answer",
} as const satisfies Channels<ConnectionRequests>;
