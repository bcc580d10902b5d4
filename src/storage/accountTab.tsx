import { lazy } from "react";
import type { TabKind, TabSigns } from "../tabs/tabKind.ts";
import { addressText, newAccountDraft, nameOf, type AccountDraft } from "./accountDraft.ts";
import { saveDraft, useFormWork } from "./accountForms.ts";
import { useStorageAccount } from "./storageAccounts.ts";

export interface AccountFormState {
    draft: AccountDraft;
}

function useFormSigns(id: string, { draft }: AccountFormState): TabSigns {
    const saved = useStorageAccount(draft.id);
    const { trial } = useFormWork(id);
    const isUntouched = saved ? JSON.stringify(draft) === JSON.stringify(saved) : draft.account === "";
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
    // Made when the menu is shown: each new account has an id of its own.
    get beginnings() {
        return [{ label: "Storage account…", state: { draft: newAccountDraft() } }];
    },
    restore(stored) {
        const { draft } = (stored ?? {}) as { draft?: Partial<AccountDraft> };
        return { draft: typeof draft?.id === "string" && typeof draft.account === "string" ? (draft as AccountDraft) : newAccountDraft() };
    },
    useSigns: useFormSigns,
    commands: {
        saveStorageAccount: { label: "Save the storage account", keys: ["Ctrl+S"], run: (id, { draft }) => void saveDraft(id, draft) },
    },
    render: (props) => <AccountForm {...props} />,
};
