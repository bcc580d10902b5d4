import type { Channels, Failure, Lasting } from "../../../desktop/requests.ts";
import type { StorageAccount, StorageSecrets } from "./storageAccount.ts";

/** Shown while a request waits for an account's key or signature, which only the user has. */
export interface AccountQuestion {
    account: string;
    why: string;
}

export interface StorageAccountsState {
    accounts: StorageAccount[];
    questions: AccountQuestion[];
}

export interface StorageAccountRequests {
    /** Sends all accounts now and after each change. */
    watch: () => Lasting<StorageAccountsState>;
    /**
     * Adds an account, or replaces the saved one with the same id. Secrets that aren't given stay as they are. Returns the saved account, which
     * has another id if it now leads elsewhere.
     */
    save: (account: StorageAccount, secrets: StorageSecrets) => StorageAccount;
    remove: (id: string) => void;
    /** Answers a question. `null` means that the user has no answer. */
    answer: (id: string, secrets: StorageSecrets | null) => void;
}

export const STORAGE_ACCOUNT_CHANNELS = {
    watch: "storage-accounts:watch",
    save: "storage-accounts:save",
    remove: "storage-accounts:remove",
    answer: "storage-accounts:answer",
} as const satisfies Channels<StorageAccountRequests>;

/** What an account contains at the top level. */
export type StorageContent = "containers" | "shares" | "queues" | "tables";

/** The result of a test for each kind of content, with the failure if it can't be read. */
export type AccountTrial = { content: StorageContent; failure?: Failure }[];

/** A storage account in one of the subscriptions that the user may see. */
export interface OfferedAccount extends Pick<StorageAccount, "endpoints"> {
    name: string;
    /** Its full resource id in Azure's management. */
    resource: string;
    location: string;
    subscription: string;
    /** Whether it allows access with its keys. */
    allowsKeys: boolean;
}

export interface StorageContentRequests {
    /** Sends the names, a thousand at a time. */
    list: (account: string, content: StorageContent) => Lasting<string[]>;
    /** Sends the accounts that a signed-in user could add, as they are found. */
    offered: (signIn: string) => Lasting<OfferedAccount[]>;
    /** Tests an account as entered in its form. Secrets that aren't given are taken from the keyring. */
    test: (account: StorageAccount, secrets: StorageSecrets) => Lasting<never, AccountTrial>;
}

export const STORAGE_CONTENT_CHANNELS = {
    list: "storage:contents:list",
    offered: "storage:contents:offered",
    test: "storage:contents:test",
} as const satisfies Channels<StorageContentRequests>;
