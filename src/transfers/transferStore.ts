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

/** All transfers, newest first. */
export const useTransfers = create<{ transfers: readonly Transfer[] }>(() => ({ transfers: [] }));

const take = (transfers: readonly Transfer[]): void => useTransfers.setState({ transfers: transfers.toReversed() });

const hasEnded = ({ state }: Transfer): boolean => state === "done" || state === "failed" || state === "asks";

/** Calls back each time the transfer ends, until it is done or removed from the list. */
export function onTransferEnd(id: string, ended: (transfer: Transfer) => void): void {
    let known: Transfer | undefined;
    const look = (): void => {
        const now = useTransfers.getState().transfers.find((transfer) => transfer.id === id);
        // A quick transfer may end again before the window hears that it has continued.
        if (now && hasEnded(now) && (now.state !== known?.state || now.files.done !== known.files.done)) {
            ended(now);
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

/** Shows transfers left from earlier starts. If there are none, the transfer process only starts with the first new transfer. */
export async function followTransfers(): Promise<void> {
    if (await backend.client<KeptTransferRequests>(KEPT_TRANSFER_CHANNELS).any()) {
        follow();
    }
}

/** Runs an action on transfers, and shows the error if it fails. */
export async function inTransfers(work: () => Promise<unknown>): Promise<void> {
    follow();
    try {
        await work();
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
