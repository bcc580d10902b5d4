/*
 * Drives the access list dialog in a window, against a lake started on the storage emulator. A
 * folder is changed with everything in it while one file is locked, and the failed file is then
 * tried again. After that the dialog is closed during a save. The order matters, since the last
 * part takes away a right that the first part has granted.
 */
import { expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageLake } from "../../../tools/storageLake.ts";
import { openWithAccount } from "../../../tools/storageWindow.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const name = "access-list-window";
const ada = "6f2a1f0c-0000-4000-8000-000000000001";
const window = windowForEachTest();

test("access to a folder and everything in it is changed, and failures can be retried", async () => {
    const lake = await startStorageLake(emulator);
    try {
        const clients = emulatorClients(lake);
        const container = (await clients.blob("shopfiles")).getContainerClient(name);
        await container.createIfNotExists();
        for (const path of ["2026/december/a.csv", "2026/december/b.csv", "2026/read me.txt"]) {
            // The path also serves as the content. It has only ASCII characters, so its length is
            // the number of bytes that upload needs.
            await container.getBlockBlobClient(path).upload(path, path.length);
        }
        await openWithAccount(window, emulatorAccess(lake));
        const { page } = window;
        await page.getByRole("treeitem", { name: "shopfiles" }).dblclick();
        await page.getByRole("treeitem", { name }).dblclick();
        await page.locator(".item-list").getByRole("row").filter({ hasText: "2026" }).click();
        await page.getByRole("button", { name: "Access list…" }).click();

        const dialog = page.getByRole("dialog", { name: "Who can access 2026?" });
        const save = dialog.getByRole("button", { name: /^Save/ });
        await dialog.getByText("Owning group").first().waitFor();
        // Nothing differs from the list that was read, so there is nothing to save.
        expect(await save.isDisabled()).toBe(true);
        await dialog.getByText("New items in it").click();
        await dialog.getByRole("button", { name: "Start with this folder's rights" }).click();
        expect(await save.isEnabled()).toBe(true);
        await dialog.getByRole("button", { name: "Go back to the default rights" }).click();
        // Adding the default entries and removing them again must lead back to an equal list, not
        // merely to another edited one.
        expect(await save.isDisabled()).toBe(true);
        await dialog.getByText("This folder", { exact: true }).click();
        await dialog.getByLabel("Object id").fill(ada);
        await page.keyboard.press("Enter");
        // A new entry starts with read and enter, so checking Write gives ada all three rights.
        await dialog.getByLabel(`Write: User ${ada}`).check();
        // Leaves "-wx" in the mask. Of ada's "rwx" only write and enter remain effective, which is
        // the text expected next.
        await dialog.getByLabel("Read: Mask").uncheck();
        await dialog.getByText("The mask allows only write and enter").waitFor();
        await dialog.getByLabel("Everything in it").selectOption({ label: "Make the same changes in their lists" });
        // These words appear only when the count is complete.
        await page.getByText("and the folders between").waitFor();
        // The file is locked just before saving, so that only its own change fails. Five lists are
        // involved: 2026, december, a.csv, read me.txt and b.csv; the first four succeed.
        lake.locked.add(`${name}/2026/december/b.csv`);
        await save.click();
        await page.getByText("4 access lists changed, 1 failed.").waitFor();
        // Another window also shows the result, and so does this one after a crash.
        await page.reload();
        await page.getByText("4 access lists changed, 1 failed.").waitFor();
        await page.getByRole("button", { name: "Show them" }).click();
        await page.getByText("2026/december/b.csv").waitFor();
        lake.locked.clear();
        await page.getByRole("button", { name: "Try it again" }).click();
        // Only the failed file is repeated, so the count is 1 and not 5.
        await page.getByText("1 access list changed.").waitFor();
        const { acl } = await (
            await clients.dataLake("shopfiles")
        )
            .getFileSystemClient(name)
            .getFileClient("2026/december/b.csv")
            .getAccessControl();
        // These are the rights in the entry itself. The mask without read limits their effect but
        // does not alter them.
        expect(acl.find(({ entityId }) => entityId === ada)?.permissions).toEqual({ read: true, write: true, execute: true });

        // Closing the dialog before the response has arrived changes nothing else.
        await page.locator(".item-list").getByRole("row").filter({ hasText: "2026" }).click();
        await page.getByRole("button", { name: "Access list…" }).click();
        await dialog.getByLabel(`Write: User ${ada}`).uncheck();
        await dialog.getByLabel("Everything in it").selectOption({ label: "Make the same changes in their lists" });
        // Clicks the button while the access request is under way, so the response finds the
        // dialog already closed.
        lake.meanwhile = { access: () => dialog.getByRole("button", { name: "Leave it as it is" }).click() };
        await save.click();
        // Appears because steps below had been chosen but were not started.
        await page.getByText("Everything in it stays as it was.").waitFor();
    } finally {
        // Ends the lake even if an expectation above has failed.
        await lake.end();
    }
}, 90_000);
