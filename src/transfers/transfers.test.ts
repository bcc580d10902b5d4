/*
 * Drives the real window through the life of a small folder in a storage emulator: upload, upload
 * again, download, delete. The steps form one chain, each relying on the files and the finished
 * transfers that the earlier ones left behind. Most checks wait for the texts of the transfer
 * panel, so their wording is tested along with the work itself.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { STORAGE_ACCOUNT_CHANNELS, type StorageAccountRequests } from "../../backend/azure-storage/accounts/requests.ts";
import { connectToApp } from "../../tools/backendTest.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../tools/storageEmulator.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const window = windowForEachTest();

test("a folder is uploaded, downloaded and deleted, and the user is asked about existing names", async () => {
    const { page, app, userData } = window;
    const { account, secrets } = emulatorAccess(emulator);
    // Created directly in the emulator, so the container exists before the window lists the
    // account's content.
    const container = (await emulatorClients(emulator).blob(account.id)).getContainerClient("window-transfers");
    await container.create();
    const local = join(userData, "scans");
    mkdirSync(join(local, "old"), { recursive: true });
    // Both files hold three bytes, which is where the "2 files, 6 bytes" below comes from.
    writeFileSync(join(local, "one.txt"), "one");
    writeFileSync(join(local, "old/two.txt"), "two");
    const backend = await connectToApp(await app.newAddress());
    // The account is saved over a separate connection, and the window is reloaded before the tree
    // is searched for it.
    await backend.client<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS).save(account, secrets);
    await page.reload();
    await page.getByRole("treeitem").filter({ hasText: "shopfiles" }).locator(".twist").click();
    await page.getByRole("treeitem").filter({ hasText: "window-transfers" }).dblclick();

    const transfers = page.getByRole("region", { name: "Transfers" });
    const upload = async (): Promise<void> => {
        await page.getByRole("button", { name: "Upload…" }).click();
        await page.getByRole("combobox").fill(`${local}/`);
        await page.keyboard.press("Enter");
        await page.getByRole("button", { name: "Upload the folder scans" }).click();
    };
    await upload();
    await transfers.getByText("Done, 2 files, 6 bytes").waitFor();
    await page.getByRole("grid").getByText("scans").waitFor();

    // The same folder again, so both names are taken. Leaving them as they are still ends as done,
    // with 0 files copied and 2 skipped.
    await upload();
    await transfers.getByText("2 files with the same name already exist.").waitFor();
    await transfers.getByRole("button", { name: "Show which" }).click();
    await transfers.getByText("scans/one.txt").waitFor();
    await transfers.getByRole("button", { name: "Leave them as they are" }).click();
    await transfers.getByText("Done, 0 files, 0 bytes, 2 files skipped").waitFor();

    await page.getByRole("grid").getByText("scans").click();
    await page.getByRole("button", { name: "Download…" }).click();
    mkdirSync(join(userData, "back"));
    await page.getByRole("combobox").fill(`${userData}/back/`);
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Download into back" }).click();
    // The first upload still shows the same text, so the download has finished only when there are
    // two of them. `count()` doesn't wait by itself, hence the polling.
    await expect.poll(() => transfers.getByText("Done, 2 files, 6 bytes").count()).toBe(2);
    // The nested file proves that the folder structure survived both directions.
    expect(readFileSync(join(userData, "back/scans/old/two.txt"), "utf8")).toBe("two");

    await page.getByRole("grid").getByText("scans").click();
    await page.keyboard.press("Delete");
    await page.getByRole("button", { name: "Delete 2 files" }).click();
    // Without `exact`, this would match at once, since "Done, 2 files, 6 bytes" contains the text.
    await transfers.getByText("Done, 2 files", { exact: true }).waitFor();
    await page.getByText("is empty.").waitFor();
    await transfers.getByRole("button", { name: "Clear completed" }).click();
    // By now every transfer is done, so clearing empties the list and the whole panel leaves the
    // page.
    await transfers.waitFor({ state: "detached" });
    await container.delete();
}, 90_000);
