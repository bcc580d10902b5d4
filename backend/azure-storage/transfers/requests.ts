import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { FailedItem, IfThere, Transfer, TransferOrder } from "./transferManagerTypes.ts";

export interface TransferRequests {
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
}

export const TRANSFER_CHANNELS = {
    watch: "transfers:watch",
    start: "transfers:start",
    pause: "transfers:pause",
    goOn: "transfers:go-on",
    cancel: "transfers:cancel",
    retry: "transfers:retry",
    answer: "transfers:answer",
    clear: "transfers:clear",
    failures: "transfers:failures",
} as const satisfies Channels<TransferRequests>;

/** Answered by the back end itself, so that a start without transfers needs no process for them. */
export interface KeptTransferRequests {
    /** Whether the last start has left transfers behind. */
    any: () => boolean;
}

export const KEPT_TRANSFER_CHANNELS = { any: "kept-transfers:any" } as const satisfies Channels<KeptTransferRequests>;
