import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { DownloadOrder, FailedItem, IfThere, Transfer, TransferOrder } from "./transferManagerTypes.ts";

/** What a download will be. */
export interface DownloadPlan {
    files: number;
    bytes: number;
    /** They can't be read. */
    archived: number;
    /** Names that this computer can't hold, the first ones: "a//b becomes a/_/b". */
    renamed: string[];
    renamedCount: number;
    /** Files that are here already, and the first ones of them. */
    there: number;
    firstThere: string[];
}

export interface TransferRequests {
    /** Looks through a download, and tells how many files it has found. */
    planDownload: (order: Pick<DownloadOrder, "from" | "items" | "to">) => Lasting<number, DownloadPlan>;
    /** How all transfers stand, now and after each change. */
    watch: () => Lasting<Transfer[]>;
    /** Answers the transfer's id. `target` says where it leads to, for the window. */
    start: (order: TransferOrder, title: string, target: string) => string;
    pause: (id: string) => void;
    goOn: (id: string) => void;
    /** What is whole stays; the rest is removed. */
    cancel: (id: string) => void;
    /** Tries again what has failed. */
    retry: (id: string) => void;
    /** What happens where a file of the name is already. */
    answer: (id: string, ifThere: Exclude<IfThere, "ask">) => void;
    clear: () => void;
    failures: (id: string) => FailedItem[];
    /** The first ones whose names are taken, by their paths. */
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

/** Answered by the back end itself, so that a start without transfers needs no process for them. */
export interface KeptTransferRequests {
    /** Whether the last start has left transfers behind. */
    any: () => boolean;
}

export const KEPT_TRANSFER_CHANNELS = { any: "kept-transfers:any" } as const satisfies Channels<KeptTransferRequests>;
