import type { PipelineLike } from "@azure/storage-blob";
import type { StorageHolder } from "../storageItems.ts";
import type { LeaseStore } from "./leaseStore.ts";

/** What the clients need of the leases that Pelquin holds. Only the process that renews them writes them. */
export type NamedLeases = Pick<LeaseStore, "leaseIdOf">;

/** Questions that no lease stands against. */
const free = /[?&](?:comp=(?:lease|undelete|list|batch)|snapshot=|versionid=)/i;

/**
 * Names the lease that Pelquin holds in every request that changes a leased file or container, so that nobody who writes has
 * to think of it. `endpoint` is what stands before the names of containers and shares.
 */
export function nameLeases(
    { factories }: PipelineLike,
    endpoint: string,
    kind: StorageHolder["kind"],
    account: string,
    leases: NamedLeases,
): void {
    factories.unshift({
        create: (next) => ({
            async sendRequest(request) {
                const { method, url, headers } = request;
                if (!["PUT", "DELETE", "PATCH"].includes(method) || headers.contains("x-ms-lease-id") || free.test(url)) {
                    return next.sendRequest(request);
                }
                const [name = "", ...path] = new URL(url).pathname.slice(new URL(`${endpoint}/`).pathname.length).split("/");
                const holder = { account, kind, name: decodeURIComponent(name) };
                const id = await leases.leaseIdOf(holder, path.map(decodeURIComponent).join("/"));
                if (id !== undefined) {
                    headers.set("x-ms-lease-id", id);
                }
                return next.sendRequest(request);
            },
        }),
    });
}
