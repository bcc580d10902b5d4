/*
 * Takes a file share through its whole life in a real window: it is created, given a size limit,
 * filled, browsed and deleted. The steps depend on each other, since each uses the share as the
 * previous one left it. Some changes are made or checked with a direct client, so that the test
 * doesn't rely on the window alone.
 */
import { expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageShares } from "../../../tools/storageShares.ts";
import { openWithAccount } from "../../../tools/storageWindow.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const window = windowForEachTest();

test("a file share is created, filled, resized and deleted", async () => {
    const shares = await startStorageShares(emulator);
    // The share server is started by this test, so it is stopped in `finally` even if a step
    // fails.
    try {
        await openWithAccount(window, emulatorAccess(shares));
        const { page } = window;
        const row = (text: string) => page.locator(".item-list").getByRole("row").filter({ hasText: text });
        await page.getByRole("treeitem", { name: "shopfiles" }).click({ button: "right" });
        await page.getByRole("menuitem", { name: "New file share…" }).click();
        await page.getByLabel("Name", { exact: true }).fill("team-files");
        await page.keyboard.press("Enter");
        await page.getByText("This share is empty.").waitFor();
        await page.getByRole("button", { name: "Largest size…" }).click();
        await page.getByLabel("GiB").fill("20");
        await page.keyboard.press("Enter");
        // The new limit has to appear in the panel before the test goes on.
        await page.getByText("of 20").waitFor();

        const root = (await emulatorClients(shares).share("shopfiles")).getShareClient("team-files").rootDirectoryClient;
        await root.getFileClient("read me.txt").uploadData(Buffer.from("Hello"));
        // The file was uploaded past the window, which doesn't know about it until the folder is
        // read again.
        await page.keyboard.press("F5");
        await row("read me.txt").waitFor();
        await page.keyboard.press("Control+Shift+N");
        await page.getByLabel("Name", { exact: true }).fill("2026");
        await page.keyboard.press("Enter");
        await row("2026").click();
        await page.keyboard.press("F2");
        // Renaming is immediate, so the files needn't be counted first.
        await page.getByLabel("New name").fill("2027");
        await page.keyboard.press("Enter");
        // Every row contains the year.
        await page.locator(".item-list").getByText("2027", { exact: true }).waitFor();
        await row("read me.txt").click();
        // The preview shows the content that was uploaded directly, so the file is really read
        // from the share.
        await page.getByRole("figure", { name: "Preview of read me.txt" }).getByText("Hello").waitFor();

        await page.getByRole("treeitem", { name: "shopfiles" }).dblclick();
        await page.getByRole("treeitem", { name: "team-files" }).click({ button: "right" });
        await page.getByRole("menuitem", { name: "Delete…" }).click();
        // Only "read me.txt" is counted. The folder "2027" is empty and doesn't add to the number.
        await page.getByRole("button", { name: "Delete team-files with 1 file" }).click();
        await page.getByText("team-files is deleted.").waitFor();
        // Asks the service itself, since the message alone only shows what the window believes.
        expect(await (await emulatorClients(shares).share("shopfiles")).getShareClient("team-files").exists()).toBe(false);
    } finally {
        await shares.end();
    }
}, 90_000);
