/*
 * Walks into nested folders of a container in the storage emulator and checks which rows appear,
 * in which order. The folder tab comes from a prepared workspace file, and the files are uploaded
 * before the account is opened.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../tools/storageEmulator.ts";
import { openWithAccount } from "../../tools/storageWindow.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const emulator = (await databaseServer("storage"))!;
const name = "folder-tab";
const window = windowForEachTest((userData) => {
    writeFileSync(join(userData, "connections.json"), "[]");
    mkdirSync(join(userData, "workspace"));
    // Account and container must be the ones that the test fills below.
    const state = { holder: { account: "shopfiles", kind: "container", name } };
    const tab = { id: "files", kind: "folder", title: "Folder 1", subject: name, state };
    writeFileSync(join(userData, "workspace/workspace.json"), JSON.stringify({ tabs: [tab], closed: [], activeId: "files" }));
});

test("a container's folders are walked through by pointer and keys", async () => {
    const container = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient(name);
    await container.createIfNotExists();
    for (const path of ["2026/12/drafts/a.txt", "2026/12/all invoices.csv", "2026/12/file 10.pdf", "2026/12/file 9.pdf", "read me.txt"]) {
        // The length is wanted in bytes; these paths are plain ASCII, so the number of characters
        // is the same.
        await container.getBlockBlobClient(path).upload(path, path.length);
    }
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    // A locator searches anew at each use, so it also finds the rows of folders opened later.
    const rows = page.getByRole("row").locator('[data-column="name"]');
    await page.getByRole("row", { name: "2026" }).dblclick();
    await page.getByRole("row", { name: "12" }).dblclick();
    // allTextContents doesn't wait for rows to appear.
    await page.getByText("file 9.pdf").waitFor();
    // The first entry is the column's heading. Folders come before files, and 9 before 10, which
    // comparing letter by letter would reverse.
    expect(await rows.allTextContents()).toEqual(["Name", "drafts", "all invoices.csv", "file 9.pdf", "file 10.pdf"]);
}, 60_000);
