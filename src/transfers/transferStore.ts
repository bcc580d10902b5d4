import { create } from "zustand";
import {
    KEPT_TRANSFER_CHANNELS,
    TRANSFER_CHANNELS,
    type KeptTransferRequests,
    type TransferRequests,
} from "../../backend/azure-storage/transfers/requests.ts";
import type { Transfer } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import { backend } from "../backend/index.ts";
import { createFollower } from "../backend/follow.ts";
import { tell } from "../pieces/toasts.tsx";

export const transferRequests = backend.client<TransferRequests>(TRANSFER_CHANNELS);

/** All transfers, from the newest to the oldest. */
export const useTransfers = create<{ transfers: readonly Transfer[] }>(() => ({ transfers: [] }));

const take = (transfers: readonly Transfer[]): void => useTransfers.setState({ transfers: transfers.toReversed() });

const hasEnded = ({ state }: Transfer): boolean => state === "done" || state === "failed" || state === "asks";

/** Calls back whenever the transfer has come to an end, until it is done or out of the list. */
export function onTransferEnd(id: string, ended: () => void): void {
    let known: Transfer | undefined;
    const look = (): void => {
        const now = useTransfers.getState().transfers.find((transfer) => transfer.id === id);
        if (now && hasEnded(now) && !(known && hasEnded(known))) {
            ended();
        }
        if (now ? now.state === "done" : known) {
            stop();
        }
        known = now;
    };
    const stop = useTransfers.subscribe(look);
    look();
}

const follow = createFollower(transferRequests.watch, take);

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
