import type { PipelineLike } from "@azure/storage-blob";
import type { LeaseStore } from "./leaseStore.ts";

/** Questions that no lease stands against. */
const free = /[?&](?:comp=(?:lease|undelete|list|batch)|snapshot=|versionid=)/i;

/**
 * Names the lease that Pelquin holds in every request that changes a leased file or container, so that nobody who writes has
 * to think of it. `endpoint` is what stands before the names of containers and shares.
 */
export function nameLeases(
    { factories }: PipelineLike,
    endpoint: string,
    leaseIdOf: (name: string, path: string) => ReturnType<LeaseStore["leaseIdOf"]>,
): void {
    factories.unshift({
        create: (next) => ({
            async sendRequest(request) {
                const { method, url, headers } = request;
                if (["PUT", "DELETE", "PATCH"].includes(method) && !headers.contains("x-ms-lease-id") && !free.test(url)) {
                    const [name = "", ...path] = new URL(url).pathname.slice(new URL(`${endpoint}/`).pathname.length).split("/");
                    const id = await leaseIdOf(decodeURIComponent(name), path.map(decodeURIComponent).join("/"));
                    if (id !== undefined) {
                        headers.set("x-ms-lease-id", id);
                    }
                }
                return next.sendRequest(request);
            },
        }),
    });
}
