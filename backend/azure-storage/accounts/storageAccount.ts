import type { TokenCredential } from "@azure/identity";
import { azureEnvironments, type AzureEnvironmentId } from "../../azure-environments/azureEnvironments.ts";
import type { AssistantAccess, Proxy } from "../../connections/savedConnection.ts";
import type { StorageContent } from "./requests.ts";

export const storageServices = ["blob", "dfs", "file", "queue", "table"] as const;
export type StorageService = (typeof storageServices)[number];

/** One element of the list in `storageAccounts.json`. It holds no secret: those lie where the connections' passwords do. */
export interface StorageAccount {
    id: string;
    /** What the user calls it. */
    name: string;
    environment: AzureEnvironmentId;
    /** What the service calls it. */
    account: string;
    /** How Pelquin gets in: by one of the account's keys, a signed address, or as somebody who has signed in. */
    access: "key" | "address" | "signIn";
    /** The id of that sign-in. */
    signIn?: string;
    /** Whether a key or signature was given, which may be missing when this computer has no keyring. */
    hasSecret?: boolean;
    /** All that a signed address reaches, where that isn't the whole account. */
    only?: { kind: StorageContent; name: string };
    /** Of services at other addresses than the environment's usual ones, as the local emulator's. */
    endpoints?: Partial<Record<StorageService, string>>;
    /** What the assistant may do there; nothing unless given. */
    assistant?: AssistantAccess;
}

const services: Record<StorageContent, StorageService> = { containers: "blob", shares: "file", queues: "queue", tables: "table" };

/** What can be asked for. An account with addresses of its own has no other services. */
export const contentsOf = ({ endpoints, only }: Pick<StorageAccount, "endpoints" | "only">): StorageContent[] =>
    only
        ? [only.kind]
        : (Object.keys(services) as StorageContent[]).filter((kind) => !endpoints || endpoints[services[kind]] !== undefined);

/** Never sent to the window. */
export interface StorageSecrets {
    key?: string;
    /** The part of a signed address behind its "?". Without one only what is open to everybody can be read. */
    signature?: string;
}

/** All that is needed to reach an account's services. */
export interface StorageAccess {
    account: StorageAccount;
    secrets: StorageSecrets;
    proxy?: Proxy & { password?: string };
    /** Of a sign-in. It lives in the process for storage. */
    credential?: TokenCredential;
}

/** Tells whether an account that was edited leads elsewhere. How Pelquin gets in doesn't matter. */
export const placesOf = (account: StorageAccount): string => storageServices.map((service) => endpointOf(account, service)).join(" ");

/** Without a slash at its end. */
export const endpointOf = ({ account, environment, endpoints }: StorageAccount, service: StorageService): string =>
    endpoints?.[service]?.replace(/\/$/, "") ?? `https://${account}.${service}.${azureEnvironments[environment].storageSuffix}`;
