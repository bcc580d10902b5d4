/*
 * Drives the folder tab end to end in a real window against the storage emulator. The first test
 * takes one container through browsing, keyboard selection, renaming, searching and deletion, and
 * each step works on the list that the step before it left behind. The second puts a proxy between
 * the app and the emulator, so that deletions finish only after the tab shows another folder.
 * Files are set up through a direct client to the emulator, and the lists are then read from the
 * page.
 */
import { expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../../tools/storageEmulator.ts";
import { passOn, startFront } from "../../../tools/storageFront.ts";
import { openWithAccount } from "../../../tools/storageWindow.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const name = "folder-tab";
const window = windowForEachTest();
/**
 * Reads the names once, without waiting. Callers therefore wait for a row or a message first, or
 * poll, or they could see the list from before the last step.
 */
const namesNow = () => window.page.locator('.item-list [role="gridcell"][data-column="name"]').allInnerTexts();
/**
 * Matches any row that contains the text, ignoring case, so the text has to be unique within the
 * list shown at that moment.
 */
const row = (text: string) => window.page.locator(".item-list").getByRole("row").filter({ hasText: text });

test("a container can be browsed, searched, changed and deleted", async () => {
    const container = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient(name);
    await container.createIfNotExists();
    for (const path of ["2026/12/drafts/a.txt", "2026/12/all invoices.csv", "2026/12/file 10.pdf", "2026/12/file 9.pdf", "read me.txt"]) {
        // Each file contains its own path, so its size is the path's length:
        // "2026/12/drafts/a.txt" has 20 bytes, which the rename dialog shows later.
        await container.getBlockBlobClient(path).upload(path, path.length);
    }
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    await page.getByRole("treeitem", { name: "shopfiles" }).dblclick();
    await page.getByRole("treeitem", { name }).dblclick();
    await row("2026").dblclick();
    await row("12").dblclick();
    await row("file 9.pdf").waitFor();
    // The folder comes first although "all invoices.csv" sorts before "drafts", and 9 comes before
    // 10 because digits are compared by value.
    expect(await namesNow()).toEqual(["drafts", "all invoices.csv", "file 9.pdf", "file 10.pdf"]);

    // With the keyboard: down to a file, up to the parent folder, and back.
    await page.keyboard.press("a");
    // Extends the selection from "all invoices.csv" to "file 9.pdf", which makes two of the four
    // rows.
    await page.keyboard.press("Shift+ArrowDown");
    await page.getByText("2 of 4 selected").waitFor();
    await row("file 10.pdf").click({ modifiers: ["ControlOrMeta"] });
    await page.getByText("3 of 4 selected").waitFor();
    await row("file 9.pdf").click();
    await page.getByRole("figure", { name: "Preview of file 9.pdf" }).getByText("2026/12/file 9.pdf").waitFor();
    await page.keyboard.press("Backspace");
    // Going up makes the folder that was left the active row, so Enter opens "12" again without a
    // click.
    await page.getByText("1 of 1 selected").waitFor();
    await page.keyboard.press("Enter");
    await row("drafts").waitFor();

    await page.keyboard.press("Control+Shift+N");
    await page.getByLabel("Name", { exact: true }).fill("old");
    await page.keyboard.press("Enter");
    await page.getByText("1 of 5 selected").waitFor();
    await row("drafts").click();
    await page.keyboard.press("F2");
    // Renaming this folder copies what is in it, so the dialog counts the files first. Only a.txt
    // is inside.
    await page.getByText("1 file (20 bytes) will be copied there").waitFor();
    await page.getByLabel("New name").fill("sent");
    await page.keyboard.press("Enter");
    await row("sent").waitFor();
    // Both new names are sorted in among the folders, before the files.
    expect(await namesNow()).toEqual(["old", "sent", "all invoices.csv", "file 9.pdf", "file 10.pdf"]);

    await page.getByRole("button", { name }).click();
    await row("read me.txt").waitFor();
    await page.keyboard.press("Control+F");
    await page.keyboard.type("FILE");
    await page.getByText("2 items found").waitFor();
    // The search ignores case and covers everything below the container's root. Each result has
    // its folder on a second line, and "read me.txt" doesn't match.
    expect(await namesNow()).toEqual(["file 9.pdf\n2026/12/", "file 10.pdf\n2026/12/"]);
    await row("file 9.pdf").click();
    await page.keyboard.press("Delete");
    await page.getByRole("button", { name: "Delete 1 file" }).click();
    await page.getByText("1 item found").waitFor();
    expect(await namesNow()).toEqual(["file 10.pdf\n2026/12/"]);

    await page.getByRole("treeitem", { name }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Delete…" }).click();
    // Four files are left: a.txt in "sent", "all invoices.csv", "file 10.pdf" and "read me.txt".
    // The empty folder "old" doesn't add to the count.
    await page.getByRole("button", { name: `Delete ${name} with 4 files` }).click();
    await page.getByText(`${name} is deleted.`).waitFor();
    // Deleting the container also closes the tab that showed it.
    expect(await page.getByRole("tab", { name }).count()).toBe(0);
    expect(await container.exists()).toBe(false);
}, 90_000);

test("a change that ends after its tab has gone to another folder doesn't affect that folder's list", async () => {
    const container = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient("folder-moves");
    await container.createIfNotExists();
    for (const path of ["big/1.txt", "other/2.txt", "up.txt"]) {
        await container.getBlockBlobClient(path).upload(path, path.length);
    }
    let release: (() => void) | undefined;
    // A promise runs its function immediately, so `release` is set before any request can arrive.
    const released = new Promise<void>((resolve) => {
        release = resolve;
    });
    const slow = await startFront(async (request, response) => {
        request.pause();
        // Only deletions wait. Moving "big" can still copy its file, but can't remove the old one
        // until the release.
        if (request.method === "DELETE") {
            await released;
        }
        passOn(emulator.blob, request, response, (answer) => {
            response.writeHead(answer.statusCode!, answer.headers);
            answer.pipe(response);
        });
    });
    // Only the app goes through the proxy. The container client above still talks to the emulator
    // directly.
    await openWithAccount(window, emulatorAccess({ ...emulator, blob: slow.port }));
    const { page } = window;
    await page.getByRole("treeitem", { name: "shopfiles" }).dblclick();
    await page.getByRole("treeitem", { name: "folder-moves" }).dblclick();
    await row("up.txt").click();
    await page.keyboard.press("Delete");
    await page.getByRole("button", { name: "Delete 1 file" }).click();
    await row("big").click();
    await page.keyboard.press("F2");
    await page.getByLabel("New name").fill("bigger");
    await page.keyboard.press("Enter");
    await row("other").dblclick();
    await row("2.txt").waitFor();
    // The tab shows "other" by now, so both the deletion of "up.txt" and the move of "big" end
    // while their folder is out of view.
    release!();
    await page.getByText("Done, 1 file").waitFor();
    await page.getByText("Moving big").waitFor({ state: "detached" });
    // "bigger" would appear here if the finished move added its new folder to whatever list the
    // tab shows.
    expect(await namesNow()).toEqual(["2.txt"]);
    await page.keyboard.press("Alt+ArrowLeft");
    // Going back reads the folder again, which takes a moment, hence the polling. "up.txt" and
    // "big" are gone.
    await expect.poll(namesNow).toEqual(["bigger", "other"]);
    await slow.end();
    await container.delete();
}, 90_000);
