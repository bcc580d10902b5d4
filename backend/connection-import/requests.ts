import type { Channels } from "../../desktop/requests.ts";
import type { PassphraseNeeded } from "../connection-transfer/requests.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { FoundConnection, ImportFormat, LeftOut } from "./importerContract.ts";

export interface OfferedConnection extends Pick<FoundConnection, "connection" | "line"> {
    /** Its password came along, and waits in the back end. */
    hasSecrets: boolean;
}

/** What was found. It can be taken over until the next reading. */
export interface Offer {
    id: string;
    format: ImportFormat;
    connections: OfferedConnection[];
    leftOut: LeftOut[];
}

/** A connection as it is to be saved, and which of the offered ones it was, from 0. */
export interface Taken {
    at: number;
    connection: SavedConnection;
}

export interface ConnectionImportRequests {
    /** Files of other programs that lie where those look for them. */
    usualFiles: () => string[];
    readFile: (path: string, passphrase?: string) => Offer | PassphraseNeeded;
    /** A pasted text, which may be what stands in any of the files. */
    readText: (text: string) => Offer | PassphraseNeeded;
    /** Saves the connections with the secrets that came along: all of them or none. */
    take: (offer: string, taken: Taken[]) => void;
}

export const CONNECTION_IMPORT_CHANNELS = {
    usualFiles: "connection-import:usual-files",
    readFile: "connection-import:read-file",
    readText: "connection-import:read-text",
    take: "connection-import:take",
} as const satisfies Channels<ConnectionImportRequests>;
