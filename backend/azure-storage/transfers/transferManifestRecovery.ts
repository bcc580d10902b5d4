import type { ItemCounts } from "./itemLedgerIndex.ts";
import type { IfThere, TransferOrder } from "./transferManagerTypes.ts";

/** What a transfer's folder says of it. It is written whole, whenever one of these changes. */
export interface TransferManifest {
    order: TransferOrder;
    title: string;
    target: string;
    /** In milliseconds since 1970. */
    began: number;
    /** Whether all that there is to do has been found. Before that a restart begins anew. */
    isPlanned: boolean;
    isPaused: boolean;
    /** All is done, and only the window still shows it. */
    isFinished: boolean;
    /** The user has stopped it for good: what isn't whole is being removed. */
    isCancelled?: boolean;
    /** What the user has decided for the files whose names were taken. It holds for what waits now, and for nothing later. */
    answer?: Exclude<IfThere, "ask">;
    /** Where its accounts led when it began. What was meant for them doesn't go elsewhere unasked. */
    places?: string;
    /** How its items stood when it last came to rest. */
    counts?: ItemCounts;
}

/** How a transfer that the last start left behind can go on. */
export type ManifestRecovery<Marker extends string> =
    | { manifest: TransferManifest; why?: undefined }
    /** It can't, but what it left behind can be removed. */
    | { is: Marker; why: string };
