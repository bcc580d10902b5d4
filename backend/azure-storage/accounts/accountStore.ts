import { join } from "node:path";
import type { Target } from "../../connections/savedConnection.ts";
import type { SecretStore } from "../../connections/secretStore.ts";
import { createSavedItems } from "../../savedItems.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { SECRET_MISSING } from "./requests.ts";
import type { StorageAccess, StorageAccount, StorageSecrets } from "./storageAccount.ts";

export interface StorageAccountStore {
    list(): Promise<StorageAccount[]>;
    /** Calls back after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    save(account: StorageAccount, secrets: StorageSecrets): Promise<void>;
    remove(id: string): Promise<void>;
    access(id: string): Promise<StorageAccess>;
    /** The same for an account that isn't saved, or not as it is now. Given secrets go before kept ones. */
    accessOf(account: StorageAccount, given: StorageSecrets): Promise<StorageAccess>;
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

    async function secretsOf({ id, access, hasSecret }: StorageAccount, given: StorageSecrets): Promise<StorageSecrets> {
        const text = hasSecret ? await secrets.read(secretName(id)) : undefined;
        const { key, signature } = { ...(text === undefined ? {} : (JSON.parse(text) as StorageSecrets)), ...given };
        const secret = access === "key" ? { key } : { signature };
        return Object.values(secret)[0] ? secret : {};
    }

    const accessOf = async (account: StorageAccount, given: StorageSecrets): Promise<StorageAccess> => ({
        account,
        secrets: await secretsOf(account, given),
        proxy: await proxy(),
    });

    const whyMissing = ({ name, access }: StorageAccount): string => {
        const what = access === "key" ? "key" : "signature";
        const noKeyring = secrets.whyNoKeyring();
        return `Pelquin has no ${what} for ${name}${noKeyring ? `, since this computer has no keyring that could keep it (${noKeyring})` : ""}. Edit the account and enter it.`;
    };

    return {
        list: accounts.list,
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        async save(account, given) {
            const joined = await secretsOf(account, given);
            // One that can't be had just now is still there, unless the user took it away.
            const isKept = account.hasSecret && Object.keys(given).length === 0;
            const hasSecret = Object.keys(joined).length > 0 || isKept || undefined;
            if (!isKept) {
                await secrets.write(secretName(account.id), hasSecret && JSON.stringify(joined));
            }
            await accounts.save({ ...account, hasSecret });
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
            const access = await accessOf(account, {});
            if (account.hasSecret && Object.keys(access.secrets).length === 0) {
                throw new StorageRefusal(storageError("denied", whyMissing(account), { code: SECRET_MISSING }));
            }
            return access;
        },
        accessOf,
    };
}
