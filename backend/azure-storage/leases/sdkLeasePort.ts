import type { StorageClients } from "../storageClients.ts";
import { checkPath, folderOf, nameOf } from "../storageItems.ts";
import type { LeasableItem, LeasePort } from "./leasePort.ts";

/** In seconds: the longest that a lease with an end can have, and the sign for none. */
const [longest, endless] = [60, -1];

/** What both of the vendor's clients for leases can do. */
interface LeaseClient {
    acquireLease(seconds: number): Promise<unknown>;
    renewLease(options: { abortSignal: AbortSignal }): Promise<unknown>;
    releaseLease(): Promise<unknown>;
    breakLease(seconds?: number): Promise<unknown>;
}

export function createSdkLeasePort(clients: StorageClients): LeasePort {
    async function leaseOf({ holder, path }: LeasableItem, id?: string): Promise<LeaseClient> {
        checkPath(path);
        const { account, kind, name } = holder;
        if (kind === "container") {
            const container = (await clients.blob(account)).getContainerClient(name);
            return (path === "" ? container : container.getBlobClient(path)).getBlobLeaseClient(id);
        }
        const share = (await clients.share(account)).getShareClient(name);
        const lease =
            path === ""
                ? share.getShareLeaseClient(id)
                : share.getDirectoryClient(folderOf(path).slice(0, -1)).getFileClient(nameOf(path)).getShareLeaseClient(id);
        // Files in shares have endless leases only, which end at once when they are broken.
        return {
            acquireLease: (seconds) => lease.acquireLease(seconds),
            renewLease: (options) => lease.renewLease(options),
            releaseLease: () => lease.releaseLease(),
            breakLease: () => lease.breakLease(),
        };
    }

    return {
        async acquire(item, id, isEndless) {
            await (await leaseOf(item, id)).acquireLease(isEndless ? endless : longest);
        },
        async renew(item, id, abortSignal) {
            await (await leaseOf(item, id)).renewLease({ abortSignal });
        },
        async release(item, id) {
            await (await leaseOf(item, id)).releaseLease();
        },
        async break(item, seconds) {
            await (await leaseOf(item)).breakLease(seconds);
        },
    };
}
