import type { Channels } from "../../desktop/requests.ts";
import type { SaveOutcome } from "../files/requests.ts";

/** The exported file needs a passphrase, or another one. */
export interface PassphraseNeeded {
    passphrase: "missing" | "wrong";
}

export interface ExportOrder {
    /** The ids of the connections. */
    connections: string[];
    /** Passwords are only exported with a passphrase. */
    passphrase?: string;
    path: string;
    /** The stamp of the file to replace, or null if there is none. */
    known: string | null;
}

export interface ConnectionTransferRequests {
    /** Also returns the names of connections whose password isn't in the keyring, so that it is missing from the file. */
    exportTo: (order: ExportOrder) => { outcome: SaveOutcome; withoutSecret: string[] };
}

export const CONNECTION_TRANSFER_CHANNELS = {
    exportTo: "connection-transfer:export-to",
} as const satisfies Channels<ConnectionTransferRequests>;
