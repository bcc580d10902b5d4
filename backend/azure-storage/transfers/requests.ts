import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { DownloadOrder, FailedItem, IfThere, Transfer, TransferOrder } from "./transferManagerTypes.ts";

/** What a download would do. */
export interface DownloadPlan {
    files: number;
    bytes: number;
    /** The number of files that are archived and can't be read. */
    archived: number;
    /** The first names that aren't allowed on this computer: "a//b becomes a/_/b". */
    renamed: string[];
    renamedCount: number;
    /** The number of files that already exist here, and the first of them. */
    there: number;
    firstThere: string[];
}

export interface TransferRequests {
    /** Checks what a download would do, and sends the number of files found so far. */
    planDownload: (order: Pick<DownloadOrder, "from" | "items" | "to">) => Lasting<number, DownloadPlan>;
    /** Sends all transfers now and after each change. */
    watch: () => Lasting<Transfer[]>;
    /** Starts a transfer and returns its id. `target` is the text that the window shows as its target. */
    start: (order: TransferOrder, title: string, target: string) => string;
    pause: (id: string) => void;
    goOn: (id: string) => void;
    /** Removes unfinished files. Finished ones stay. */
    cancel: (id: string) => void;
    /** Tries the failed items again. */
    retry: (id: string) => void;
    /** Decides what happens to files that already exist. */
    answer: (id: string, ifThere: Exclude<IfThere, "ask">) => void;
    clear: () => void;
    failures: (id: string) => FailedItem[];
    /** Returns the first paths that already exist. */
    taken: (id: string) => string[];
}

export const TRANSFER_CHANNELS = {
    planDownload: "transfers:plan-download",
    watch: "transfers:watch",
    start: "transfers:start",
    pause: "transfers:pause",
    goOn: "transfers:go-on",
    cancel: "transfers:cancel",
    retry: "transfers:retry",
    answer: "transfers:answer",
    clear: "transfers:clear",
    failures: "transfers:failures",
    taken: "transfers:taken",
} as const satisfies Channels<TransferRequests>;

/** Answered by the back end itself, so that a start without transfers doesn't need the process for them. */
export interface KeptTransferRequests {
    /** Whether the last start left transfers in the list. */
    any: () => boolean;
}

export const KEPT_TRANSFER_CHANNELS = { any: "kept-transfers:any" } as const satisfies Channels<KeptTransferRequests>;
