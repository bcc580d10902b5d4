/*
 * Builds the menus of a saved storage account and of an item in it, and holds the actions that
 * their entries start. An action works with the account as it was when the menu was built, and
 * sends changes to the backend through storageAccountRequests or keyAccessRequests. The menus do
 * not wait for the async actions, so these tell their outcome in toasts themselves. Which entries
 * appear depends on the lists the account has, on its kind of access, and on what each content
 * kind adds through contentKinds.
 */
import type { StorageContent } from "../../backend/azure-storage/accounts/requests.ts";
import { savedIdOf, type StorageAccount } from "../../backend/azure-storage/accounts/storageAccount.ts";
import { KEY_ACCESS_CHANNELS, type KeyAccessRequests } from "../../backend/azure-storage/data-access/requests.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { backend } from "../backend/index.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { ask, askValues } from "../pieces/questions.tsx";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { activateTab, openTab, useWorkspaceStore, type Tab } from "../stores/workspaceStore.ts";
import { newAccountDraft, type AccountFormState } from "./accountDraft.ts";
import { listsOf, readContents, stopReading } from "./accountContents.ts";
import { contentKinds } from "./contentKinds.ts";
import { tellFailure } from "./folder/folderChanges.ts";
import { storageAccountRequests } from "./storageAccounts.ts";

const keyAccessRequests = backend.client<KeyAccessRequests>(KEY_ACCESS_CHANNELS);

/** For accounts with so many items that listing them takes too long. */
async function openByName(account: StorageAccount): Promise<void> {
    const given = await askValues({
        title: `Which container of ${account.name}?`,
        fields: [{ name: "name", label: "Name" }],
        stay: "Stay",
        next: "Open it",
    });
    // Leaving the question gives no values and a name of blanks is trimmed to "", so both end here
    // without opening anything.
    const name = given?.get("name")?.trim();
    if (name) {
        contentKinds.containers.open?.(account.id, name);
    }
}

/** Opens the account's form, in an existing tab if there is one. */
export function openAccountForm(base?: StorageAccount): void {
    const draft = base ?? newAccountDraft();
    // Both ids go through savedIdOf, so a tab also matches when its draft has a different id that
    // leads to the same saved account. Without a base, the new draft has its own id and gets a new
    // tab.
    const isOpen = ({ kind, state }: Tab): boolean =>
        kind === "storageAccount" && savedIdOf((state as AccountFormState).draft.id) === savedIdOf(draft.id);
    const open = useWorkspaceStore.getState().tabs.find(isOpen);
    if (open) {
        // The draft made above is dropped here, so what has been typed in the open tab stays.
        activateTab(open.id);
    } else {
        openTab("storageAccount", "Storage account", { draft, base } satisfies AccountFormState);
    }
}

/**
 * Asks before it removes anything. A failure ends in a toast instead of a rejection, which is why
 * the menu can drop the promise.
 */
export async function removeAccount({ id, name, hasSecret, access }: StorageAccount): Promise<void> {
    // The second sentence appears only if there is a secret to lose: with access "key" it speaks
    // of the key, with any other access of the signature.
    const choice = await ask({
        title: `Remove ${name} from the list?`,
        text: `Nothing changes in Azure.${hasSecret ? ` Its ${access === "key" ? "key" : "signature"} will be removed from this computer.` : ""}`,
        stay: "Keep it",
        choices: [{ id: "remove", label: `Remove ${name}`, kind: "danger" }],
    });
    if (choice) {
        try {
            // Reading stops before the removal, so that no list is still being read for an account
            // that is about to disappear.
            stopReading(id);
            await storageAccountRequests.remove(id);
            tell(`${name} removed.`);
        } catch (error) {
            tell(`${name} could not be removed: ${(error as Error).message}`, { failed: true });
        }
    }
}

/**
 * Switches from the sign-in to the account key. This always needs the user's decision, since a key grants more than a user's own
 * permissions.
 */
async function switchToKey({ id, name }: StorageAccount): Promise<void> {
    // The callback uses looking before its declaration. That works because it runs on a click,
    // after the next line has set it; a call during tellWork itself would throw.
    const checked = tellWork(`Checking whether ${name} can be accessed with its key`, () => looking.cancel());
    const looking = keyAccessRequests.problem(id);
    try {
        // Ends the working toast on success, failure and cancellation alike, and before the
        // question below appears.
        const problem = await looking.finally(checked.end);
        // A text is the reason why the key can't be used, and undefined means that nothing stands
        // in the way. The user is asked only in that second case.
        if (problem !== undefined) {
            tell(problem, { failed: true });
            return;
        }
        const choice = await ask({
            title: `Access ${name} with its key?`,
            text: "A key gives access to everything in the account, regardless of your own permissions. Pelquin gets it with your sign-in and stores it with your passwords.",
            stay: "Keep using the sign-in",
            choices: [{ id: "use", label: "Use the key", kind: "next" }],
        });
        if (choice) {
            await keyAccessRequests.use(id);
            tell(`${name} now uses its key.`);
        }
    } catch (error) {
        // Cancelling the check rejects the request too, but the user wanted that, so it is not
        // told as a failure. Errors of the check and of the switch both end up here.
        if (!wasCancelled(error)) {
            tell(`${name} still uses the sign-in: ${(error as Error).message}`, { failed: true });
        }
    }
}

/** The menu of a saved account. */
export const accountMenu = (account: StorageAccount): MenuEntries => {
    const contents = listsOf(account);
    // An entry whose condition does not hold leaves false in its place. An account with access
    // "key" and a signIn, for example, gets "Use the sign-in again" but not "Use its key…".
    return [
        contents.includes("containers") && {
            label: "Open a container by name…",
            icon: "open",
            run: () => void openByName(account),
        },
        ...contents.flatMap((kind) => contentKinds[kind].accountMenu?.(account) ?? []),
        contents.length > 0 && { label: "Refresh its lists", icon: "refresh", keys: "F5", run: () => readContents(account) },
        null,
        account.access === "signIn" && { label: "Use its key…", icon: "key", run: () => void switchToKey(account) },
        account.access === "key"
            && account.signIn !== undefined && {
                label: "Use the sign-in again",
                icon: "user",
                // The whole account is sent with only access replaced. The condition above makes
                // sure that there is a signIn to go back to.
                run: () => void tellFailure(() => storageAccountRequests.save({ ...account, access: "signIn" }, {})),
            },
        { label: "Edit the account…", icon: "edit", keys: "F2", run: () => openAccountForm(account) },
        { label: `Remove ${account.name}…`, icon: "delete", keys: "Del", run: () => void removeAccount(account) },
    ];
};

/** The menu of an item in an account. */
export function contentMenu(account: StorageAccount, kind: StorageContent, name: string): MenuEntries {
    // A kind can lack open, menu or both; copying the name is offered in each case.
    const { open, menu } = contentKinds[kind];
    return [
        open && { label: "Open", icon: "open", keys: "Enter", run: () => open(account.id, name) },
        ...(menu?.(account, name) ?? []),
        { label: "Copy its name", icon: "copy", run: () => void navigator.clipboard.writeText(name) },
    ];
}
