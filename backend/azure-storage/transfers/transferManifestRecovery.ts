import type { ItemCounts } from "./itemLedgerIndex.ts";
import type { IfThere, TransferOrder } from "./transferManagerTypes.ts";

/** The saved state of a transfer. The complete file is written after each change. */
export interface TransferManifest {
    order: TransferOrder;
    title: string;
    target: string;
    /** In milliseconds since 1970. */
    began: number;
    /** Whether all items have been found. Before that, a restart begins again from the start. */
    isPlanned: boolean;
    isPaused: boolean;
    /** Everything is done, and the transfer is only kept for the list. */
    isFinished: boolean;
    /** The user has cancelled the transfer, and its unfinished files are being removed. */
    isCancelled?: boolean;
    /** The user's decision about files that already existed. It applies to the items that are waiting now, and not to later ones. */
    answer?: Exclude<IfThere, "ask">;
    /** The number of items in each state when the last run ended. */
    counts?: ItemCounts;
    /** The number of bytes that had arrived of unfinished items when the last run was stopped. Removed when the next one makes progress. */
    begun?: number;
}

/** Whether a transfer from the last start can continue. */
export type ManifestRecovery<Marker extends string> =
    | { manifest: TransferManifest; why?: undefined }
    /** The transfer can't continue, but its remains can be removed. */
    | { is: Marker; why: string };
