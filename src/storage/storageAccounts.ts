import { create } from "zustand";
import {
    STORAGE_ACCOUNT_CHANNELS,
    type AccountQuestion,
    type StorageAccountRequests,
    type StorageAccountsState,
} from "../../backend/azure-storage/accounts/requests.ts";
import { savedIdOf, type StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import type { StorageHolder } from "../../backend/azure-storage/storageItems.ts";
import { backend } from "../backend/index.ts";
import { askValues } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { changeTabStates } from "../stores/workspaceStore.ts";

export const storageAccountRequests = backend.client<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS);

/** The saved storage accounts, as reported by the back end. */
export const useStorageAccounts = create<{ accounts: StorageAccount[] }>(() => ({ accounts: [] }));

const asked = new Map<string, AbortController>();

async function ask({ account: id, why }: AccountQuestion, account: StorageAccount, signal: AbortSignal): Promise<void> {
    const isKey = account.access === "key";
    const given = await askValues({
        title: isKey ? `What is the key of ${account.name}?` : `What is the signed address of ${account.name}?`,
        text: why,
        fields: [{ name: "secret", label: isKey ? "Key" : "Address", isSecret: true }],
        stay: "Not now",
        next: "Continue",
        signal,
    });
    if (signal.aborted) {
        return;
    }
    const secret = given?.get("secret")?.trim();
    await storageAccountRequests.answer(id, secret ? (isKey ? { key: secret } : { signature: secret.replace(/^[^?]*\?/, "") }) : null);
}

/** Asks the questions that the back end is waiting for, and removes those that it no longer needs. */
function askForSecrets({ accounts, questions }: StorageAccountsState): void {
    for (const [id, question] of asked) {
        if (!questions.some(({ account }) => account === id)) {
            question.abort();
            asked.delete(id);
        }
    }
    for (const question of questions.filter(({ account }) => !asked.has(account))) {
        const shown = new AbortController();
        asked.set(question.account, shown);
        ask(
            question,
            accounts.find(({ id }) => id === question.account)!,
            shown.signal,
        ).catch((error: Error) => tell(error.message, { failed: true }));
    }
}

/** Tabs follow an edited account to where it leads now. Tables stay with the earlier one, since they may have unsaved changes. */
function moveTabs(before: string, now: string): void {
    changeTabStates(({ kind, state }) => {
        const { account, holder } = (state ?? {}) as { account?: string; holder?: StorageHolder };
        if (kind !== "entities" && account === before) {
            return { ...(state as object), account: now };
        }
        return holder?.account === before ? { ...(state as object), holder: { ...holder, account: now } } : state;
    });
}

export function followStorageAccounts(): void {
    storageAccountRequests
        .watch()
        .onPart((state) => {
            const before = new Map(useStorageAccounts.getState().accounts.map(({ id }) => [savedIdOf(id), id]));
            useStorageAccounts.setState({ accounts: state.accounts });
            for (const { id } of state.accounts) {
                const earlier = before.get(savedIdOf(id)) ?? id;
                if (earlier !== id) {
                    moveTabs(earlier, id);
                }
            }
            askForSecrets(state);
        })
        // This only fails when the back end ends, which the window reports itself.
        .catch(() => {});
}

/** Returns the account as it is saved now, even if it no longer leads where the id says. */
export const savedAccountOf = (id: string, { accounts } = useStorageAccounts.getState()): StorageAccount | undefined =>
    accounts.find((account) => savedIdOf(account.id) === savedIdOf(id));

/** Undefined if the account has been removed, or no longer leads where its id says. */
export const useStorageAccount = (id: string): StorageAccount | undefined =>
    useStorageAccounts(({ accounts }) => accounts.find((account) => account.id === id));
