/*
 * Provides the menu entries for an account's tables and for a single table, and carries out
 * creating and deleting. Both ask the user first, send the request and then have the account's
 * list of tables read again. Creating goes on to open the new table, while deleting closes the
 * tabs that show the removed one. Failures end in a toast, and a failed creation can be tried
 * again from there.
 */
import type { StorageAccount } from "../../../backend/azure-storage/accounts/storageAccount.ts";
import type { MenuEntries } from "../../pieces/menus.tsx";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell } from "../../pieces/toasts.tsx";
import { readContents } from "../accountContents.ts";
import { closeTabsOf } from "../closeTabsOf.ts";
import { copyTable, pasteTable } from "../../transfers/copying.ts";
import { entityRequests } from "./entityRequests.ts";
import { openEntitiesTab } from "./openEntities.ts";

/**
 * The typed name fills the field when the dialog returns after a failure, so the user can correct
 * it instead of starting over.
 */
async function newTable(account: StorageAccount, typed = ""): Promise<void> {
    const given = await askValues({
        title: `A new table in ${account.name}`,
        text: "3 to 63 letters and digits, starting with a letter.",
        fields: [{ name: "name", label: "Name", value: typed }],
        stay: "Stay",
        next: "Create it",
    });
    const name = given?.get("name")?.trim();
    // A name of nothing but spaces is treated like a closed dialog, without a message.
    if (!name) {
        return;
    }
    try {
        // One letter plus 2 to 62 letters or digits make 3 to 63 characters, in either case.
        // Throwing inside the try gives a wrong name the same toast, with another attempt, as a
        // rejection by the service.
        if (!/^[a-z][a-z\d]{2,62}$/i.test(name)) {
            throw new Error(`"${name}" can't be a table's name: it needs 3 to 63 letters and digits, starting with a letter.`);
        }
        await entityRequests.create(account.id, name);
        readContents(account, "tables");
        openEntitiesTab(account.id, name);
    } catch (error) {
        tell((error as Error).message, { failed: true, action: { label: "Try again", run: () => void newTable(account, name) } });
    }
}

async function deleteTable(account: StorageAccount, name: string): Promise<void> {
    const choice = await ask({
        title: `Delete ${name}?`,
        text: `All entities of ${name} in ${account.name} will be lost. They can't be restored.`,
        stay: "Keep it",
        choices: [{ id: "delete", label: `Delete ${name}`, kind: "danger" }],
    });
    if (!choice) {
        return;
    }
    try {
        await entityRequests.remove(account.id, name);
        // Tabs are closed after the service has removed the table, so a failed request leaves them
        // open with their unsaved changes.
        await closeTabsOf((shown) => shown.account === account.id && shown.table === name);
        tell(`${name} is deleted.`);
    } catch (error) {
        tell(`${name} could not be deleted: ${(error as Error).message}`, { failed: true });
    }
    // Runs after a failure too, since the list may no longer match what the account contains.
    readContents(account, "tables");
}

export const tablesMenu = (account: StorageAccount): MenuEntries => [
    { label: "New table…", icon: "add", run: () => void newTable(account) },
    { label: "Paste a table…", run: () => void pasteTable(account) },
];

export const tableMenu = (account: StorageAccount, name: string): MenuEntries => [
    { label: "Copy the table", icon: "copy", run: () => void copyTable(account, name) },
    { label: "Delete…", icon: "delete", run: () => void deleteTable(account, name) },
];
