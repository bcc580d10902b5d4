import type { Channels } from "../../desktop/requests.ts";
import type { SaveOutcome } from "../files/requests.ts";

/** An exported file opens only with its passphrase. */
export interface PassphraseNeeded {
    passphrase: "missing" | "wrong";
}

export interface ExportOrder {
    /** The ids of the connections. */
    connections: string[];
    /** Passwords come along only under one. */
    passphrase?: string;
    path: string;
    /** The stamp of the file that is to be replaced, or null for none. */
    known: string | null;
}

export interface ConnectionTransferRequests {
    /** Answers, too, which connections have a password that the keyring doesn't give, so that the file lacks it. */
    exportTo: (order: ExportOrder) => { outcome: SaveOutcome; withoutSecret: string[] };
}

export const CONNECTION_TRANSFER_CHANNELS = {
    exportTo: "connection-transfer:export-to",
} as const satisfies Channels<ConnectionTransferRequests>;
