import { join } from "node:path";
import type { Target } from "../../connections/savedConnection.ts";
import { createRecentNos } from "../../connections/recentNos.ts";
import type { SecretStore } from "../../connections/secretStore.ts";
import { createSavedItems } from "../../savedItems.ts";
import type { AccountQuestion, StorageAccountsState } from "./requests.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import type { StorageAccess, StorageAccount, StorageSecrets } from "./storageAccount.ts";

export interface StorageAccountStore {
    state(): Promise<StorageAccountsState>;
    /** Calls the listener after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    save(account: StorageAccount, secrets: StorageSecrets): Promise<void>;
    remove(id: string): Promise<void>;
    answer(id: string, given: StorageSecrets | null): Promise<void>;
    /** Waits while the user is asked for a key or signature that this computer couldn't store. */
    access(id: string): Promise<StorageAccess>;
    /** Returns the access for an account that isn't saved, or has unsaved changes. Given secrets take precedence over saved ones. */
    accessOf(account: StorageAccount, given: StorageSecrets): Promise<StorageAccess>;
}

const secretName = (id: string): string => `storage ${id}`;

/** Stores the accounts and their secrets. `proxy` returns the proxy of the network settings. */
export function createStorageAccountStore(
    userData: string,
    secrets: SecretStore,
    proxy: () => Promise<Target["proxy"]>,
): StorageAccountStore {
    const accounts = createSavedItems<StorageAccount>(join(userData, "storageAccounts.json"), "storage accounts");
    const listeners = new Set<() => void>();
    const recentNos = createRecentNos();
    const questions = new Map<string, AccountQuestion & { waiting: ((isGiven: boolean) => void)[] }>();
    const tell = (): void => listeners.forEach((listener) => listener());

    const find = async (id: string): Promise<StorageAccount | undefined> => (await accounts.list()).find((one) => one.id === id);

    /** Whether the account has saved secrets that still match its kind of access, even if the keyring can't be read right now. */
    async function hasKept({ id, access }: StorageAccount): Promise<boolean> {
        const saved = await find(id);
        return saved?.hasSecret === true && saved.access === access;
    }

    async function secretsOf(account: StorageAccount, given: StorageSecrets): Promise<StorageSecrets> {
        const text = (await hasKept(account)) ? await secrets.read(secretName(account.id)) : undefined;
        const { key, signature } = { ...(text === undefined ? {} : (JSON.parse(text) as StorageSecrets)), ...given };
        const secret = { key: { key }, address: { signature }, signIn: {} }[account.access];
        return Object.values(secret)[0] ? secret : {};
    }

    const accessOf = async (account: StorageAccount, given: StorageSecrets): Promise<StorageAccess> => ({
        account,
        secrets: await secretsOf(account, given),
        proxy: await proxy(),
    });

    const whyAsked = (): string => {
        const noKeyring = secrets.whyNoKeyring();
        return noKeyring
            ? `This computer has no keyring to store it in (${noKeyring}), so Pelquin asks once after each start.`
            : "This computer's keyring doesn't have it.";
    };

    /** Resolves when the user has answered, with whether there is a secret now. */
    const ask = (id: string): Promise<boolean> =>
        new Promise((resolve) => {
            if (recentNos.has(id)) {
                resolve(false);
                return;
            }
            const asked = questions.get(id) ?? { account: id, why: whyAsked(), waiting: [] };
            asked.waiting.push(resolve);
            questions.set(id, asked);
            tell();
        });

    function settle(id: string, isGiven: boolean): void {
        const waiting = questions.get(id)?.waiting ?? [];
        questions.delete(id);
        waiting.forEach((resolve) => resolve(isGiven));
    }

    async function save(account: StorageAccount, given: StorageSecrets): Promise<void> {
        const joined = await secretsOf(account, given);
        const isUntouched = Object.keys(given).length === 0 && (await hasKept(account));
        const hasSecret = Object.keys(joined).length > 0 || isUntouched || undefined;
        // A locked keyring asks for its password, so it is only opened if there is a secret to store or remove.
        if (!isUntouched && (hasSecret || (await find(account.id))?.hasSecret)) {
            await secrets.write(secretName(account.id), hasSecret && JSON.stringify(joined));
        }
        await accounts.save({ ...account, hasSecret });
        if (Object.keys(joined).length > 0 || !hasSecret) {
            settle(account.id, true);
        }
        tell();
    }

    async function access(id: string): Promise<StorageAccess> {
        const account = await find(id);
        if (!account) {
            throw new StorageRefusal(storageError("missing", "This storage account has been removed. Choose another one."));
        }
        const found = await accessOf(account, {});
        if (!account.hasSecret || Object.keys(found.secrets).length > 0) {
            return found;
        }
        if (!(await ask(id))) {
            throw new Error(`${account.name} can't be reached without its ${account.access === "key" ? "key" : "signature"}.`);
        }
        // The account may have been changed in the meantime, too.
        return access(id);
    }

    return {
        state: async () => ({
            accounts: await accounts.list(),
            questions: [...questions.values()].map(({ account, why }) => ({ account, why })),
        }),
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        save,
        async remove(id) {
            const account = await find(id);
            await accounts.remove(id);
            if (account?.hasSecret) {
                await secrets.write(secretName(id), undefined);
            }
            settle(id, false);
            tell();
        },
        async answer(id, given) {
            const account = await find(id);
            if (account && given) {
                await save(account, given);
            } else {
                recentNos.note(id);
                settle(id, false);
                tell();
            }
        },
        access,
        accessOf,
    };
}
