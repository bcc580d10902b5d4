import { azureEnvironments, type AzureEnvironmentId } from "../../azure-environments/azureEnvironments.ts";
import type { Proxy } from "../../connections/savedConnection.ts";

export type StorageService = "blob" | "file" | "queue" | "table" | "dfs";

/** One element of the list in `storageAccounts.json`. It holds no secret: those lie where the connections' passwords do. */
export interface StorageAccount {
    id: string;
    /** What the user calls it. */
    name: string;
    environment: AzureEnvironmentId;
    /** What the service calls it. */
    account: string;
    /** How Pelquin gets in: by one of the account's keys, or by a signed address. */
    access: "key" | "address";
    /** All that a signed address reaches, where that isn't the whole account. */
    container?: string;
    /** Of services at other addresses than the environment's usual ones, as the local emulator's. */
    endpoints?: Partial<Record<StorageService, string>>;
}

/** Never sent to the window. */
export interface StorageSecrets {
    key?: string;
    /** The part of a signed address behind its "?". */
    signature?: string;
}

/** All that is needed to reach an account's services. */
export interface StorageAccess {
    account: StorageAccount;
    secrets: StorageSecrets;
    proxy?: Proxy & { password?: string };
}

/** Without a slash at its end. */
export const endpointOf = ({ account, environment, endpoints }: StorageAccount, service: StorageService): string =>
    endpoints?.[service]?.replace(/\/$/, "") ?? `https://${account}.${service}.${azureEnvironments[environment].storageSuffix}`;
