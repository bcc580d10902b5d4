import { create } from "zustand";
import { STORAGE_ACCOUNT_CHANNELS, type StorageAccountRequests } from "../../backend/azure-storage/accounts/requests.ts";
import type { StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { backend } from "../backend/index.ts";

export const storageAccountRequests = backend.client<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS);

/** The saved storage accounts as the back end tells of them. */
export const useStorageAccounts = create<{ accounts: StorageAccount[] }>(() => ({ accounts: [] }));

export function followStorageAccounts(): void {
    storageAccountRequests
        .watch()
        .onPart((accounts) => useStorageAccounts.setState({ accounts }))
        // It ends with the back end, which the window tells in its own way.
        .catch(() => {});
}

/** Nothing when it has been removed. */
export const useStorageAccount = (id: string): StorageAccount | undefined =>
    useStorageAccounts(({ accounts }) => accounts.find((account) => account.id === id));
