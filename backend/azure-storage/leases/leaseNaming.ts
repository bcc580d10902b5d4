import type { PipelineLike } from "@azure/storage-blob";
import type { StorageHolder } from "../storageItems.ts";
import type { LeaseStore } from "./leaseStore.ts";

/** The part of the lease store that clients need. Only the process that renews the leases writes them. */
export type NamedLeases = Pick<LeaseStore, "leaseIdOf">;

/** Requests that work without naming the lease. */
const free = /[?&](?:comp=(?:lease|undelete|list|batch)|snapshot=|versionid=)/i;

/** The leases of files that this process has deleted. The store keeps them until the next renewal, but a new file has no lease. */
const ended = new Set<string>();

/**
 * Adds the id of Pelquin's lease to every request that changes a leased file or container, so that callers don't have to. `endpoint` is the
 * part of the address before the names of containers and shares.
 */
export function nameLeases(
    { factories }: PipelineLike,
    endpoint: string,
    kind: StorageHolder["kind"],
    account: string,
    leases: NamedLeases,
): void {
    const leaseAt = (address: string): Promise<string | undefined> => {
        const [name = "", ...path] = new URL(address).pathname.slice(new URL(`${endpoint}/`).pathname.length).split("/");
        return leases.leaseIdOf({ account, kind, name: decodeURIComponent(name) }, path.map(decodeURIComponent).join("/"));
    };
    factories.unshift({
        create: (next) => ({
            async sendRequest(request) {
                const { method, url, headers } = request;
                if (!["PUT", "DELETE", "PATCH"].includes(method) || headers.contains("x-ms-lease-id") || free.test(url)) {
                    return next.sendRequest(request);
                }
                const known = await leaseAt(url);
                const id = known !== undefined && ended.has(known) ? undefined : known;
                const ofShare = headers.get("x-ms-file-rename-source");
                if (id !== undefined) {
                    // For a rename, shares have separate headers for the leases of the two files.
                    headers.set(ofShare === undefined ? "x-ms-lease-id" : "x-ms-destination-lease-id", id);
                }
                const source = headers.get("x-ms-rename-source") ?? ofShare;
                const sourceId = source === undefined ? undefined : await leaseAt(new URL(source, url).href);
                if (sourceId !== undefined) {
                    headers.set("x-ms-source-lease-id", sourceId);
                }
                const response = await next.sendRequest(request);
                if (method === "DELETE" && id !== undefined) {
                    ended.add(id);
                }
                return response;
            },
        }),
    });
}
