import { create } from "zustand";
import type { AccountTrial, OfferedAccount } from "../../backend/azure-storage/accounts/requests.ts";
import type { StorageAccount, StorageSecrets } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { tell } from "../pieces/toasts.tsx";
import { setNodeOpen } from "../stores/appStore.ts";
import { closeTab, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { readContents, storageContentRequests } from "./accountContents.ts";
import { completed, type AccountDraft } from "./accountDraft.ts";
import { savedAccountOf, storageAccountRequests, useStorageAccounts } from "./storageAccounts.ts";
import { accountNodeId } from "./storageNodes.tsx";

interface FormWork {
    /** Secrets typed in the form. They aren't part of any tab's saved state, and saved secrets are never sent back to the form. */
    secrets: StorageSecrets;
    /** A test's results, or the reason why it couldn't be run. */
    trial?: { found?: AccountTrial; failure?: string };
}

const nothing: FormWork = { secrets: {} };
const useForms = create<{ forms: ReadonlyMap<string, FormWork> }>(() => ({ forms: new Map() }));

/** The state of a form's tab besides its draft. */
export const useFormWork = (tabId: string): FormWork => useForms(({ forms }) => forms.get(tabId) ?? nothing);

const workOf = (tabId: string): FormWork => useForms.getState().forms.get(tabId) ?? nothing;

const change = (tabId: string, changes: Partial<FormWork>): void =>
    useForms.setState(({ forms }) => ({ forms: new Map(forms).set(tabId, { ...(forms.get(tabId) ?? nothing), ...changes }) }));

export const setSecrets = (tabId: string, secrets: StorageSecrets): void => change(tabId, { secrets });

const running = new Map<string, { cancel(): void }>();

export function stopTrial(tabId: string): void {
    running.get(tabId)?.cancel();
    running.delete(tabId);
    change(tabId, { trial: undefined });
}

/** Tests the current draft, and cancels a test in progress. */
export async function tryDraft(tabId: string, draft: AccountDraft): Promise<void> {
    stopTrial(tabId);
    const test = storageContentRequests.test(completed(draft), workOf(tabId).secrets);
    running.set(tabId, test);
    change(tabId, { trial: {} });
    const trial = await test.then(
        (found) => ({ found }),
        (error: Error) => ({ failure: error.message }),
    );
    if (running.get(tabId) === test) {
        running.delete(tabId);
        change(tabId, { trial });
    }
}

/** Saves the account, whether it works or not, and shows its contents. */
export async function saveDraft(tabId: string, draft: AccountDraft): Promise<void> {
    // The assistant's permissions are changed elsewhere, possibly after the form was opened.
    const completeDraft = { ...completed(draft), assistant: savedAccountOf(draft.id)?.assistant };
    const { secrets } = workOf(tabId);
    const state = useWorkspaceStore.getState().getTab(tabId)?.state;
    try {
        const account = await storageAccountRequests.save(completeDraft, secrets);
        // The saved secrets are no longer needed here, but those typed in the meantime are.
        if (workOf(tabId).secrets === secrets) {
            setSecrets(tabId, {});
        }
        tell(`${account.name} saved.`);
        readContents(account);
        setNodeOpen(accountNodeId(account.id), true);
        if (useWorkspaceStore.getState().getTab(tabId)?.state === state && Object.keys(workOf(tabId).secrets).length === 0) {
            await closeTab(tabId);
        }
    } catch (error) {
        tell(`${completeDraft.name} could not be saved: ${(error as Error).message}`, { failed: true });
    }
}

/** The forms whose suggested accounts are being saved. */
const adding = new Set<string>();

/** Saves several accounts that one sign-in can access, except those that already exist. */
export async function saveOffered(tabId: string, { environment, signIn }: AccountDraft, offered: OfferedAccount[]): Promise<void> {
    if (adding.has(tabId)) {
        return;
    }
    adding.add(tabId);
    const known = new Set(useStorageAccounts.getState().accounts.map(({ account }) => account));
    const fresh = offered.filter(({ name }) => !known.has(name));
    try {
        for (const { name, endpoints } of fresh) {
            const account: StorageAccount = {
                id: crypto.randomUUID(),
                name,
                environment,
                account: name,
                access: "signIn",
                signIn,
                endpoints,
            };
            await storageAccountRequests.save(account, {});
        }
        tell(fresh.length === 1 ? `${fresh[0]!.name} saved.` : `${fresh.length} accounts saved.`);
        await closeTab(tabId);
    } catch (error) {
        tell(`The accounts could not be saved: ${(error as Error).message}`, { failed: true });
    } finally {
        adding.delete(tabId);
    }
}
