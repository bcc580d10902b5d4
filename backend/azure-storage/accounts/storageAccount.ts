import type { TokenCredential } from "@azure/identity";
import { azureEnvironments, type AzureEnvironmentId } from "../../azure-environments/azureEnvironments.ts";
import type { AssistantAccess, Proxy } from "../../connections/savedConnection.ts";
import type { StorageContent } from "./requests.ts";

export const storageServices = ["blob", "dfs", "file", "queue", "table"] as const;
export type StorageService = (typeof storageServices)[number];

/** An element of the list in `storageAccounts.json`. It contains no secrets: they are stored with the passwords of connections. */
export interface StorageAccount {
    /**
     * Names the account and where it leads. If it is edited and leads elsewhere, it gets another id, so nothing that was begun for the earlier
     * place can happen at the new one. When it leads back, it gets its earlier id back.
     */
    id: string;
    /** The name that the user has chosen. */
    name: string;
    environment: AzureEnvironmentId;
    /** The account's name in Azure. */
    account: string;
    /** How Pelquin accesses the account: with one of its keys, with a signed address, or as a signed-in user. */
    access: "key" | "address" | "signIn";
    /** The id of the sign-in, if `access` is "signIn". */
    signIn?: string;
    /** Whether a key or signature was given. It may still be missing if this computer has no keyring. */
    hasSecret?: boolean;
    /** The single item that a signed address gives access to, if it isn't for the complete account. */
    only?: { kind: StorageContent; name: string };
    /** The addresses of services that aren't at the environment's usual ones, such as the local emulator's. */
    endpoints?: Partial<Record<StorageService, string>>;
    /** What the assistant may do there. Missing means nothing. */
    assistant?: AssistantAccess;
}

const services: Record<StorageContent, StorageService> = { containers: "blob", shares: "file", queues: "queue", tables: "table" };

/** The kinds of content that can be listed. An account with its own addresses has only the services listed there. */
export const contentsOf = ({ endpoints, only }: Pick<StorageAccount, "endpoints" | "only">): StorageContent[] =>
    only
        ? [only.kind]
        : (Object.keys(services) as StorageContent[]).filter((kind) => !endpoints || endpoints[services[kind]] !== undefined);

/** Never sent to the window. */
export interface StorageSecrets {
    key?: string;
    /** The part of a signed address after the "?". Without it, only public content can be read. */
    signature?: string;
}

/** Everything needed to access an account's services. */
export interface StorageAccess {
    account: StorageAccount;
    secrets: StorageSecrets;
    proxy?: Proxy & { password?: string };
    /** The credential of a sign-in. It exists only in the storage process. */
    credential?: TokenCredential;
}

/** The error code of all requests for the earlier place of an edited account. */
export const ACCOUNT_MOVED = "AccountMoved";

/** Returns the part of an account's id that never changes. */
export const savedIdOf = (id: string): string => id.split("@", 1)[0]!;

/** Shows whether an edited account leads to other services. How Pelquin accesses them doesn't matter. */
export const placesOf = (account: StorageAccount): string => storageServices.map((service) => endpointOf(account, service)).join(" ");

/** Without a slash at the end. */
export const endpointOf = ({ account, environment, endpoints }: StorageAccount, service: StorageService): string =>
    endpoints?.[service]?.replace(/\/$/, "") ?? `https://${account}.${service}.${azureEnvironments[environment].storageSuffix}`;
