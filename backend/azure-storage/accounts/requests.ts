import type { Channels, Lasting } from "../../../desktop/requests.ts";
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

/** What an account holds at its top. */
export type StorageContent = "containers" | "shares" | "queues" | "tables";

export interface StorageContentRequests {
    /** Their names, a thousand at a time. */
    list: (account: string, content: StorageContent) => Lasting<string[]>;
}

export const STORAGE_CONTENT_CHANNELS = { list: "storage:contents:list" } as const satisfies Channels<StorageContentRequests>;
