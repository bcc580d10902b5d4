import type { PipelineLike } from "@azure/storage-blob";
import type { StorageHolder } from "../storageItems.ts";
import type { LeaseStore } from "./leaseStore.ts";

/** What the clients need of the leases that Pelquin holds. */
export type NamedLeases = Pick<LeaseStore, "leaseIdOf" | "remove">;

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
                if (id === undefined) {
                    return next.sendRequest(request);
                }
                headers.set("x-ms-lease-id", id);
                const response = await next.sendRequest(request);
                if (method === "DELETE" && response.status < 300 && headers.get("x-ms-delete-snapshots") !== "only") {
                    // The lease went with what it was on, and nobody has lost it.
                    await leases.remove(id);
                }
                return response;
            },
        }),
    });
}
