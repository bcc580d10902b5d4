import { createHash } from "node:crypto";
import { join } from "node:path";
import type { Target } from "../../connections/savedConnection.ts";
import { createRecentNos } from "../../connections/recentNos.ts";
import type { SecretStore } from "../../connections/secretStore.ts";
import { createSavedItems } from "../../savedItems.ts";
import type { AccountQuestion, StorageAccountsState } from "./requests.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { ACCOUNT_MOVED, placesOf, savedIdOf, type StorageAccess, type StorageAccount, type StorageSecrets } from "./storageAccount.ts";

export interface StorageAccountStore {
    state(): Promise<StorageAccountsState>;
    /** Calls the listener after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    /** Returns the saved account, which has another id if it now leads elsewhere. */
    save(account: StorageAccount, secrets: StorageSecrets): Promise<StorageAccount>;
    remove(id: string): Promise<void>;
    answer(id: string, given: StorageSecrets | null): Promise<void>;
    /**
     * Waits while the user is asked for a key or signature that this computer couldn't store. Refuses if the account has been removed, or no
     * longer leads where its id says. With `asksOnce`, the user isn't asked again after declining: transfers and leases try again every few
     * seconds.
     */
    access(id: string, asksOnce?: boolean): Promise<StorageAccess>;
    /** Returns the access for an account that isn't saved, or has unsaved changes. Given secrets take precedence over saved ones. */
    accessOf(account: StorageAccount, given: StorageSecrets): Promise<StorageAccess>;
}

/** An account as it is saved. Its id there never changes. */
interface SavedAccount extends StorageAccount {
    /** Where the account led at first. Missing if it has never been edited. */
    firstPlaces?: string;
}

const secretName = (id: string): string => `storage ${savedIdOf(id)}`;

function shown({ firstPlaces, ...account }: SavedAccount): StorageAccount {
    const places = placesOf(account);
    return firstPlaces === undefined || firstPlaces === places
        ? account
        : { ...account, id: `${account.id}@${createHash("sha256").update(places).digest("hex").slice(0, 16)}` };
}

/** Stores the accounts and their secrets. `proxy` returns the proxy of the network settings. */
export function createStorageAccountStore(
    userData: string,
    secrets: SecretStore,
    proxy: () => Promise<Target["proxy"]>,
): StorageAccountStore {
    const accounts = createSavedItems<SavedAccount>(join(userData, "storageAccounts.json"), "storage accounts");
    const listeners = new Set<() => void>();
    const recentNos = createRecentNos();
    /** The accounts whose secret the user has declined to give since the program started. */
    const declined = new Set<string>();
    /** By the ids of the saved accounts. */
    const questions = new Map<string, { why: string; waiting: ((isGiven: boolean) => void)[] }>();
    const tell = (): void => listeners.forEach((listener) => listener());

    const find = async (id: string): Promise<SavedAccount | undefined> => (await accounts.list()).find((one) => one.id === savedIdOf(id));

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
            const asked = questions.get(id) ?? { why: whyAsked(), waiting: [] };
            asked.waiting.push(resolve);
            questions.set(id, asked);
            tell();
        });

    function settle(id: string, isGiven: boolean): void {
        const waiting = questions.get(id)?.waiting ?? [];
        questions.delete(id);
        waiting.forEach((resolve) => resolve(isGiven));
    }

    async function save(account: StorageAccount, given: StorageSecrets): Promise<StorageAccount> {
        const joined = await secretsOf(account, given);
        const isUntouched = Object.keys(given).length === 0 && (await hasKept(account));
        const hasSecret = Object.keys(joined).length > 0 || isUntouched || undefined;
        // A locked keyring asks for its password, so it is only opened if there is a secret to store or remove.
        const before = await find(account.id);
        if (!isUntouched && (hasSecret || before?.hasSecret)) {
            await secrets.write(secretName(account.id), hasSecret && JSON.stringify(joined));
        }
        const firstPlaces = before && (before.firstPlaces ?? placesOf(before));
        const saved = { ...account, id: savedIdOf(account.id), hasSecret, firstPlaces };
        await accounts.save(saved);
        if (Object.keys(joined).length > 0 || !hasSecret) {
            settle(saved.id, true);
        }
        tell();
        return shown(saved);
    }

    async function access(id: string, asksOnce = false): Promise<StorageAccess> {
        const saved = await find(id);
        if (!saved) {
            throw new StorageRefusal(storageError("missing", "This storage account has been removed. Choose another one."));
        }
        const account = shown(saved);
        if (account.id !== id) {
            throw new StorageRefusal(
                storageError(
                    "conflict",
                    `${account.name} was changed and now leads elsewhere. To continue with the earlier account, change it back.`,
                    { code: ACCOUNT_MOVED },
                ),
            );
        }
        const found = await accessOf(account, {});
        if (!account.hasSecret || Object.keys(found.secrets).length > 0) {
            return found;
        }
        const why = `${account.name} can't be reached without its ${account.access === "key" ? "key" : "signature"}.`;
        if (asksOnce && declined.has(saved.id)) {
            throw new Error(`${why} Open the account to enter it.`);
        }
        if (!(await ask(saved.id))) {
            throw new Error(why);
        }
        // The account may have been changed in the meantime, too.
        return access(id, asksOnce);
    }

    return {
        async state() {
            const saved = await accounts.list();
            const asked = saved.flatMap((account): AccountQuestion[] => {
                const question = questions.get(account.id);
                return question ? [{ account: shown(account).id, why: question.why }] : [];
            });
            return { accounts: saved.map(shown), questions: asked };
        },
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        save,
        async remove(id) {
            const account = await find(id);
            await accounts.remove(savedIdOf(id));
            if (account?.hasSecret) {
                await secrets.write(secretName(id), undefined);
            }
            settle(savedIdOf(id), false);
            tell();
        },
        async answer(id, given) {
            const account = await find(id);
            if (account && given) {
                await save(account, given);
            } else {
                recentNos.note(savedIdOf(id));
                declined.add(savedIdOf(id));
                settle(savedIdOf(id), false);
                tell();
            }
        },
        access,
        accessOf,
    };
}
