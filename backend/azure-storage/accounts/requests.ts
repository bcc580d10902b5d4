import type { Channels, Failure, Lasting } from "../../../desktop/requests.ts";
import type { StorageAccount, StorageSecrets } from "./storageAccount.ts";

/** Somebody waits for an account's key or signature, which only the user has. */
export interface AccountQuestion {
    account: string;
    why: string;
}

export interface StorageAccountsState {
    accounts: StorageAccount[];
    questions: AccountQuestion[];
}

export interface StorageAccountRequests {
    /** All accounts, now and after each change. */
    watch: () => Lasting<StorageAccountsState>;
    /** A new one, or another state of one that is there. Secrets that aren't given stay as they are. */
    save: (account: StorageAccount, secrets: StorageSecrets) => void;
    remove: (id: string) => void;
    /** To a question; null when the user gives none. */
    answer: (id: string, secrets: StorageSecrets | null) => void;
}

export const STORAGE_ACCOUNT_CHANNELS = {
    watch: "storage-accounts:watch",
    save: "storage-accounts:save",
    remove: "storage-accounts:remove",
    answer: "storage-accounts:answer",
} as const satisfies Channels<StorageAccountRequests>;

/** What an account holds at its top. */
export type StorageContent = "containers" | "shares" | "queues" | "tables";

/** What a test finds of each kind: nothing when it can be read. */
export type AccountTrial = { content: StorageContent; failure?: Failure }[];

/** A storage account of one of the subscriptions that a person sees. */
export interface OfferedAccount extends Pick<StorageAccount, "endpoints"> {
    name: string;
    /** Its whole path at Azure's management. */
    resource: string;
    location: string;
    subscription: string;
    /** Whether it lets anybody in by its keys. */
    allowsKeys: boolean;
}

export interface StorageContentRequests {
    /** Their names, a thousand at a time. */
    list: (account: string, content: StorageContent) => Lasting<string[]>;
    /** The accounts that somebody who has signed in could add, as they are found. */
    offered: (signIn: string) => Lasting<OfferedAccount[]>;
    /** Tries an account as it stands in its form. Secrets that aren't given are those that are kept. */
    test: (account: StorageAccount, secrets: StorageSecrets) => Lasting<never, AccountTrial>;
}

export const STORAGE_CONTENT_CHANNELS = {
    list: "storage:contents:list",
    offered: "storage:contents:offered",
    test: "storage:contents:test",
} as const satisfies Channels<StorageContentRequests>;
