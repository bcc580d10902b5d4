/*
 * Connects the requests about leases to the service and the shared store. The keeper changes the
 * store, whose onChange tells the watchers to list again.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { watchState } from "../../watchState.ts";
import type { StorageTools } from "../storageAreas.ts";
import { keepLeases } from "./leaseKeeper.ts";
import type { LeaseRequests, ShownLease } from "./requests.ts";
import { createSdkLeasePort } from "./sdkLeasePort.ts";

export function createLeasesHandlers({ clients, backgroundClients, leases }: StorageTools): Handlers<LeaseRequests> {
    const port = createSdkLeasePort(clients);
    // Replaces only the renewal, so that it uses the background clients.
    const keeper = keepLeases(leases, { ...port, renew: createSdkLeasePort(backgroundClients).renew });
    // Leases that aren't granted yet are left out, and so are the ids.
    const shown = async (): Promise<ShownLease[]> =>
        (await leases.list())
            .filter(({ since }) => since !== undefined)
            .map(({ holder, path, isEndless, since, problem, isLost }) => ({ holder, path, isEndless, since, problem, isLost }));
    return { watch: watchState(shown, leases.onChange), look: port.look, ...keeper, break: port.break };
}
