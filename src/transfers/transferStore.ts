import { create } from "zustand";
import {
    KEPT_TRANSFER_CHANNELS,
    TRANSFER_CHANNELS,
    type KeptTransferRequests,
    type TransferRequests,
} from "../../backend/azure-storage/transfers/requests.ts";
import type { Transfer } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";

export const transferRequests = backend.client<TransferRequests>(TRANSFER_CHANNELS);

/** All transfers, from the newest to the oldest. */
export const useTransfers = create<{ transfers: readonly Transfer[] }>(() => ({ transfers: [] }));

const listeners = new Set<(transfer: Transfer) => void>();

/** Calls back when a transfer has come to its end, whatever that is, until the returned function is called. */
export function onTransferEnd(listener: (transfer: Transfer) => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
}

const hasEnded = ({ state }: Transfer): boolean => state === "done" || state === "failed" || state === "asks";

function take(transfers: readonly Transfer[]): void {
    const before = new Map(useTransfers.getState().transfers.map((transfer) => [transfer.id, transfer]));
    useTransfers.setState({ transfers: transfers.toReversed() });
    for (const transfer of transfers) {
        const known = before.get(transfer.id);
        if (hasEnded(transfer) && known && !hasEnded(known)) {
            listeners.forEach((listener) => listener(transfer));
        }
    }
}

let isFollowed = false;

function follow(): void {
    if (!isFollowed) {
        isFollowed = true;
        transferRequests
            .watch()
            .onPart(take)
            // It ends with the back end, which the window tells in its own way.
            .catch(() => {})
            .finally(() => (isFollowed = false));
    }
}

/** Shows what earlier starts have left. Without anything of it, the process for transfers starts with the first one. */
export async function followTransfers(): Promise<void> {
    if (await backend.client<KeptTransferRequests>(KEPT_TRANSFER_CHANNELS).any()) {
        follow();
    }
}

/** Does something to transfers, and tells why it can't be done. */
export async function inTransfers(work: () => Promise<unknown>): Promise<void> {
    follow();
    try {
        await work();
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
