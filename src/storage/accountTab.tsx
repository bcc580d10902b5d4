/*
 * Describes the tab in which a storage account is added or edited, including how it starts, is
 * restored and is saved. Its state holds a draft and the account it was based on; currentDraft
 * combines this with the saved account, for the signs as well as for saving.
 */
import { lazy } from "react";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { addressText, currentDraft, newAccountDraft, nameOf, type AccountFormState } from "./accountDraft.ts";
import { saveDraft, useFormWork } from "./accountForms.ts";
import { savedAccountOf, useStorageAccounts } from "./storageAccounts.ts";

function useFormSigns(id: string, state: AccountFormState): TabSigns {
    const saved = useStorageAccounts((accounts) => savedAccountOf(state.draft.id, accounts));
    const draft = currentDraft(state, saved);
    const { trial } = useFormWork(id);
    // The JSON texts are compared, so equal values in another order of properties would count as
    // changed. A new account is untouched until its account field is filled.
    const isUntouched = saved ? JSON.stringify(draft) === JSON.stringify(saved) : draft.account === "";
    // A trial with neither a result nor a failure is still under way, and its mark takes
    // precedence over "changed".
    const isRunning = trial !== undefined && !trial.found && !trial.failure;
    return {
        engine: "azure",
        place: saved ? addressText(draft) : nameOf(draft),
        isConnected: false,
        mark: isRunning ? "running" : isUntouched ? undefined : "changed",
    };
}

const AccountForm = lazy(() => import("./AccountForm.tsx"));

export const accountTab: TabKind<AccountFormState> = {
    name: "Storage account",
    icon: "connection",
    // Created when the menu is shown, since each new account needs its own id.
    get beginnings() {
        return [{ label: "Storage account…", state: { draft: newAccountDraft() } }];
    },
    // Stored state can be absent or incomplete. Unless the draft has a text for both id and
    // account, the tab starts with a new draft.
    restore(stored) {
        const { draft, base } = (stored ?? {}) as Partial<AccountFormState>;
        return typeof draft?.id === "string" && typeof draft.account === "string" ? { draft, base } : { draft: newAccountDraft() };
    },
    useSigns: useFormSigns,
    commands: {
        saveStorageAccount: {
            label: "Save the storage account",
            keys: ["Ctrl+S"],
            run: (id, state) => void saveDraft(id, currentDraft(state, savedAccountOf(state.draft.id))),
        },
    },
    render: (props) => <AccountForm {...props} />,
};
