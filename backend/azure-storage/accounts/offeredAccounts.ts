/*
 * Finds the storage accounts that a sign-in can reach, and reads a key for one of them. The search
 * goes through the subscriptions and, within each, through the pages of its accounts, yielding
 * every page before the next is requested. The `resource` of an offered account is the path that
 * `readKey` later needs.
 */
import { azureEnvironments, type AzureEnvironmentId } from "../../azure-environments/azureEnvironments.ts";
import type { ManagementClient } from "../../azure-environments/managementClient.ts";
import type { OfferedAccount } from "./requests.ts";
import { storageServices } from "./storageAccount.ts";

interface Subscription {
    subscriptionId: string;
    displayName: string;
}

/**
 * `id` is the full resource path, to which `/listKeys` can be appended. `allowSharedKeyAccess` may
 * be null or missing, and only an explicit false means that keys are refused.
 */
interface AccountResource {
    id: string;
    name: string;
    location: string;
    properties: { primaryEndpoints?: Record<string, string>; allowSharedKeyAccess?: boolean | null };
}

const subscriptionVersion = "2022-12-01";
const accountVersion = "2024-01-01";

/** Endpoints that differ from the environment's usual ones. */
function ownEndpoints(name: string, environment: AzureEnvironmentId, found: Record<string, string> = {}): OfferedAccount["endpoints"] {
    const usual = azureEnvironments[environment].storageSuffix;
    const endpoints = storageServices.flatMap((service) => (found[service] ? [[service, found[service].replace(/\/$/, "")]] : []));
    const areUsual = endpoints.every(([service, address]) => address === `https://${name}.${service}.${usual}`);
    // A single unusual address is enough to return all the endpoints found, including usual ones.
    // If none were found, `every` is true and the result is undefined.
    return areUsual ? undefined : Object.fromEntries(endpoints);
}

/** Finds all storage accounts in all subscriptions that the user may see. */
export async function* findAccounts(
    management: ManagementClient,
    environment: AzureEnvironmentId,
    signal: AbortSignal,
): AsyncGenerator<OfferedAccount[]> {
    for await (const subscriptions of management.list<Subscription>("/subscriptions", subscriptionVersion, signal)) {
        for (const { subscriptionId, displayName } of subscriptions) {
            const path = `/subscriptions/${subscriptionId}/providers/Microsoft.Storage/storageAccounts`;
            for await (const accounts of management.list<AccountResource>(path, accountVersion, signal)) {
                yield accounts.map(({ id, name, location, properties }) => ({
                    name,
                    resource: id,
                    location,
                    subscription: displayName,
                    endpoints: ownEndpoints(name, environment, properties.primaryEndpoints),
                    allowsKeys: properties.allowSharedKeyAccess !== false,
                }));
            }
        }
    }
}

/** Returns one of the account's keys, if the user may read them. */
export async function readKey(management: ManagementClient, resource: string, signal: AbortSignal): Promise<string> {
    const { keys } = await management.post<{ keys: { value: string }[] }>(`${resource}/listKeys`, accountVersion, signal);
    // Relies on at least one key in the answer. Each key of an account gives the same access, so
    // the first will do.
    return keys[0]!.value;
}
