import { randomUUID } from "node:crypto";
import { createTurns } from "../../../desktop/turns.ts";
import { ACCOUNT_MOVED } from "../accounts/storageAccount.ts";
import { serviceError } from "../serviceErrors.ts";
import type { StorageError } from "../storageErrors.ts";
import type { HeldLease, LeasableItem, LeasePort } from "./leasePort.ts";
import { isSameItem, type LeaseStore } from "./leaseStore.ts";

export interface LeaseKeeper {
    acquire(item: LeasableItem, isEndless: boolean): Promise<void>;
    renew(item: LeasableItem): Promise<void>;
    release(item: LeasableItem): Promise<void>;
}

/**
 * The time between two renewals of a lease, in milliseconds. A lease with an end lasts a minute. Renewing an endless one only shows whether
 * it was broken.
 */
const paces = { ending: 20_000, endless: 600_000 };
/** How long to wait for the answer to a renewal, in milliseconds. */
const patience = 15_000;

/** Whether the service reported that the lease is no longer ours. Other errors don't count. */
const isRefusal = (error: unknown): boolean => [404, 409, 412].includes((error as { statusCode?: number }).statusCode ?? 0);

/** Renews Pelquin's leases as long as the process runs, including those from earlier starts. */
export function keepLeases(store: LeaseStore, port: LeasePort): LeaseKeeper {
    const turns = createTurns();
    const triedAt = new Map<string, number>();
    /** Renewals that wait for their turn or for the service. If the user is being asked for a key, that may take hours. */
    const renewals = new Map<string, Promise<void>>();

    const leaseOn = async (item: LeasableItem): Promise<HeldLease | undefined> =>
        (await store.list()).find((lease) => isSameItem(lease, item));

    function renewOne(id: string): Promise<void> {
        const renewal = renewals.get(id) ?? renewInTurn(id).finally(() => renewals.delete(id));
        renewals.set(id, renewal);
        return renewal;
    }

    /** The lease may have been released while this waited, so it is read again. */
    const renewInTurn = (id: string): Promise<void> =>
        turns.take(id, async () => {
            const lease = (await store.list()).find((one) => one.id === id);
            if (!lease || lease.isLost) {
                return;
            }
            triedAt.set(id, Date.now());
            const { problem, ...good } = lease;
            try {
                await port.renew(lease, id, AbortSignal.timeout(patience));
                if (problem !== undefined || lease.since === undefined) {
                    await store.save({ ...good, since: lease.since ?? Date.now() });
                }
            } catch (error) {
                const isLost = isRefusal(error);
                const { category, statusCode } = error as { category?: StorageError["category"]; statusCode?: number };
                // The account or the item has been removed, or the program ended before the service had granted the lease.
                if (category === "missing" || statusCode === 404 || (isLost && lease.since === undefined)) {
                    await store.remove(id);
                    return;
                }
                const { name, message } = serviceError(error) as Error;
                const why = name === "AbortError" ? "The service doesn't answer." : message;
                if (why !== problem || isLost) {
                    await store.save({ ...good, problem: why, ...(isLost && { isLost }) });
                }
            }
        });

    async function renewDue(): Promise<void> {
        const due = (await store.list()).filter(
            ({ id, isEndless, isLost }) => !isLost && Date.now() - (triedAt.get(id) ?? 0) >= (isEndless ? paces.endless : paces.ending),
        );
        await Promise.all(due.map(({ id }) => renewOne(id)));
    }

    // If the file of leases can't be read, the error is reported to the next caller who lists them.
    const renewQuietly = (): void => void renewDue().catch(() => {});
    renewQuietly();
    setInterval(renewQuietly, paces.ending / 4).unref();

    async function acquire({ holder, path }: LeasableItem, isEndless: boolean): Promise<void> {
        const before = await leaseOn({ holder, path });
        if (before && !before.isLost) {
            return;
        }
        const lease: HeldLease = { id: randomUUID(), holder, path, isEndless };
        await turns.take(lease.id, async () => {
            await store.save(lease);
            try {
                await port.acquire(lease, lease.id, isEndless);
            } catch (error) {
                if (!isRefusal(error)) {
                    // The service may have granted the lease anyway.
                    await port.release(lease, lease.id).catch(() => {});
                }
                await store.remove(lease.id);
                throw error;
            }
            triedAt.set(lease.id, Date.now());
            await store.save({ ...lease, since: Date.now() });
        });
        if (before) {
            await store.remove(before.id);
        }
    }

    return {
        // A second request for the same lease would fail because it is already taken.
        acquire: (item, isEndless) => turns.take(JSON.stringify(item), () => acquire(item, isEndless)),
        async renew(item) {
            const lease = await leaseOn(item);
            if (lease) {
                await renewOne(lease.id);
            }
        },
        async release(item) {
            const lease = await leaseOn(item);
            if (!lease) {
                return;
            }
            await turns.take(lease.id, async () => {
                if (!lease.isLost) {
                    try {
                        await port.release(lease, lease.id);
                    } catch (error) {
                        // A lease that is no longer ours needs no release. If it can't be reached any more, it ends by itself unless it is
                        // endless.
                        if (!isRefusal(error) && ((error as StorageError).code !== ACCOUNT_MOVED || lease.isEndless)) {
                            throw error;
                        }
                    }
                }
                await store.remove(lease.id);
            });
        },
    };
}
