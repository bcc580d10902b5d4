import type { Channels, Failure, Lasting } from "../../../desktop/requests.ts";
import type { StorageAccount, StorageSecrets } from "./storageAccount.ts";

export interface StorageAccountRequests {
    /** All accounts, now and after each change. */
    watch: () => Lasting<StorageAccount[]>;
    /** A new one, or another state of one that is there. Secrets that aren't given stay as they are. */
    save: (account: StorageAccount, secrets: StorageSecrets) => void;
    remove: (id: string) => void;
}

export const STORAGE_ACCOUNT_CHANNELS = {
    watch: "storage-accounts:watch",
    save: "storage-accounts:save",
    remove: "storage-accounts:remove",
} as const satisfies Channels<StorageAccountRequests>;

/** The code of a refusal: the account's key or signature isn't known, and has to be entered again. */
export const SECRET_MISSING = "SecretMissing";

/** What an account holds at its top. */
export type StorageContent = "containers" | "shares" | "queues" | "tables";

/** What a test finds of each kind: nothing when it can be read. */
export type AccountTrial = { content: StorageContent; failure?: Failure }[];

export interface StorageContentRequests {
    /** Their names, a thousand at a time. */
    list: (account: string, content: StorageContent) => Lasting<string[]>;
    /** Tries an account as it stands in its form. Secrets that aren't given are those that are kept. */
    test: (account: StorageAccount, secrets: StorageSecrets) => Lasting<never, AccountTrial>;
}

export const STORAGE_CONTENT_CHANNELS = {
    list: "storage:contents:list",
    test: "storage:contents:test",
} as const satisfies Channels<StorageContentRequests>;
