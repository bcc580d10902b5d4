/*
 * Translates the lease operations of the port into calls of the storage SDK. Each operation first
 * turns its item into a small client with the same shape for containers, blobs, shares and files
 * in shares, and then makes one request with it. Nothing is remembered between calls: the caller
 * supplies the id of its lease, and has to renew a lease with an end in time.
 */
import type { StorageClients } from "../storageClients.ts";
import { checkPath, folderOf, nameOf } from "../storageItems.ts";
import type { LeasableItem, LeasePort, LeaseState } from "./leasePort.ts";

/** In seconds: the longest time for a lease with an end, and the value for an endless one. */
const [longest, endless] = [60, -1];

/** The common part of the vendor's two lease clients. */
interface LeaseClient {
    acquireLease(seconds: number): Promise<unknown>;
    renewLease(options: { abortSignal: AbortSignal }): Promise<unknown>;
    releaseLease(): Promise<unknown>;
    breakLease(seconds?: number): Promise<unknown>;
}

interface LeasedClient {
    getProperties(): Promise<{ leaseState?: string; leaseDuration?: string }>;
}

/** Returns the state of a lease from an item's properties, no matter who has it. */
export const leaseIn = ({ leaseState, leaseDuration }: Awaited<ReturnType<LeasedClient["getProperties"]>>): LeaseState | undefined =>
    leaseState === "leased" || leaseState === "breaking" ? { state: leaseState, isEndless: leaseDuration === "infinite" } : undefined;

export function createSdkLeasePort(clients: StorageClients): LeasePort {
    // The lease client is only created on demand, because looking at an item needs its properties
    // but no id.
    async function clientOf({ holder, path }: LeasableItem): Promise<LeasedClient & { lease: (id?: string) => LeaseClient }> {
        checkPath(path);
        const { account, kind, name } = holder;
        if (kind === "container") {
            const container = (await clients.blob(account)).getContainerClient(name);
            // An empty path stands for the container itself, which offers the same two methods as
            // a blob.
            const client = path === "" ? container : container.getBlobClient(path);
            return { getProperties: () => client.getProperties(), lease: (id) => client.getBlobLeaseClient(id) };
        }
        const share = (await clients.share(account)).getShareClient(name);
        // The SDK wants the folder without its final slash: for "2026/plan.txt", "2026/" becomes
        // "2026". For a file at the top, the empty text stays empty and means the root folder.
        const client = path === "" ? share : share.getDirectoryClient(folderOf(path).slice(0, -1)).getFileClient(nameOf(path));
        return {
            getProperties: () => client.getProperties(),
            lease(id) {
                const lease = client.getShareLeaseClient(id);
                // Files in shares only have endless leases, which end immediately when they are broken.
                return {
                    acquireLease: (seconds) => lease.acquireLease(seconds),
                    renewLease: (options) => lease.renewLease(options),
                    releaseLease: () => lease.releaseLease(),
                    breakLease: () => lease.breakLease(),
                };
            },
        };
    }

    // If no id is given, the SDK makes one up, which does no harm where the id isn't sent.
    const leaseOf = async (item: LeasableItem, id?: string): Promise<LeaseClient> => (await clientOf(item)).lease(id);

    return {
        look: async (item) => leaseIn(await (await clientOf(item)).getProperties()),
        async acquire(item, id, isEndless) {
            // The id is proposed by the caller instead of being taken from the answer, so the
            // caller knows it even if the answer gets lost.
            await (await leaseOf(item, id)).acquireLease(isEndless ? endless : longest);
        },
        async renew(item, id, abortSignal) {
            // Of the changes to a lease, only the renewal can be cancelled.
            await (await leaseOf(item, id)).renewLease({ abortSignal });
        },
        async release(item, id) {
            await (await leaseOf(item, id)).releaseLease();
        },
        async break(item, seconds) {
            // Breaking needs no id, which is why it also works on a lease that someone else has.
            await (await leaseOf(item)).breakLease(seconds);
        },
    };
}
