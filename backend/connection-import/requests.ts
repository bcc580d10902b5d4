import type { Channels } from "../../desktop/requests.ts";
import type { PassphraseNeeded } from "../connection-transfer/requests.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { FoundConnection, ImportFormat, LeftOut } from "./importerContract.ts";

export interface OfferedConnection extends Pick<FoundConnection, "connection" | "line"> {
    /** Whether a password was found. It stays in the back end. */
    hasSecrets: boolean;
}

/** The connections that were found. They can be imported until something else is read. */
export interface Offer {
    id: string;
    format: ImportFormat;
    connections: OfferedConnection[];
    leftOut: LeftOut[];
}

/** A connection to save, and its index in the offer. */
export interface Taken {
    at: number;
    connection: SavedConnection;
}

export interface ConnectionImportRequests {
    /** Returns the connection files of other programs that exist in their default locations. */
    usualFiles: () => string[];
    readFile: (path: string, passphrase?: string) => Offer | PassphraseNeeded;
    /** Reads a pasted text, which may have the content of any supported file. */
    readText: (text: string) => Offer | PassphraseNeeded;
    /** Saves the connections with the secrets that were found: all of them or none. */
    take: (offer: string, taken: Taken[]) => void;
}

export const CONNECTION_IMPORT_CHANNELS = {
    usualFiles: "connection-import:usual-files",
    readFile: "connection-import:read-file",
    readText: "connection-import:read-text",
    take: "connection-import:take",
} as const satisfies Channels<ConnectionImportRequests>;
