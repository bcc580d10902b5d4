import { join } from "node:path";
import type { Target } from "../../connections/savedConnection.ts";
import type { SecretStore } from "../../connections/secretStore.ts";
import { createSavedItems } from "../../savedItems.ts";
import type { StorageAccess, StorageAccount, StorageSecrets } from "./storageAccount.ts";

export interface StorageAccountStore {
    list(): Promise<StorageAccount[]>;
    /** Calls back after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    save(account: StorageAccount, secrets: StorageSecrets): Promise<void>;
    remove(id: string): Promise<void>;
    access(id: string): Promise<StorageAccess>;
}

const secretName = (id: string): string => `storage ${id}`;

/** The saved storage accounts and their secrets. `proxy` gives the network settings' proxy. */
export function createStorageAccountStore(
    userData: string,
    secrets: SecretStore,
    proxy: () => Promise<Target["proxy"]>,
): StorageAccountStore {
    const accounts = createSavedItems<StorageAccount>(join(userData, "storageAccounts.json"), "storage accounts");
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());

    async function secretsOf(id: string): Promise<StorageSecrets> {
        const text = await secrets.read(secretName(id));
        return text === undefined ? {} : (JSON.parse(text) as StorageSecrets);
    }

    return {
        list: accounts.list,
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        async save(account, given) {
            await secrets.write(secretName(account.id), JSON.stringify({ ...(await secretsOf(account.id)), ...given }));
            await accounts.save(account);
            tell();
        },
        async remove(id) {
            await accounts.remove(id);
            await secrets.write(secretName(id), undefined);
            tell();
        },
        async access(id) {
            const account = (await accounts.list()).find((one) => one.id === id);
            if (!account) {
                throw new Error("This storage account is no longer saved. Choose another one.");
            }
            return { account, secrets: await secretsOf(id), proxy: await proxy() };
        },
    };
}
