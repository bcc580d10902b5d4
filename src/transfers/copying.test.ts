/*
 * Drives the real window against a storage emulator, from an upload with options to a paste that
 * meets an existing name. The steps build on each other: the uploaded files are copied within
 * their folder, and the three resulting items are then pasted into a second container. The
 * emulator's client prepares the containers and checks the stored results apart from the window.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../tools/storageEmulator.ts";
import { openWithAccount } from "../../tools/storageWindow.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const window = windowForEachTest();

test("several files are uploaded with metadata, then copied and pasted in the same folder and elsewhere", async () => {
    const client = await emulatorClients(emulator).blob("shopfiles");
    const [source, target] = ["copies-from", "copies-to"].map((name) => client.getContainerClient(name));
    await Promise.all([source!.create(), target!.create()]);
    const local = join(window.userData, "letters");
    mkdirSync(join(local, "2026"), { recursive: true });
    // Each file contains its own relative path, so its size and content can be told from its name.
    ["a.txt", "b.txt", "c.txt", "2026/d.txt"].forEach((name) => writeFileSync(join(local, name), name));
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    const transfers = page.getByRole("region", { name: "Transfers" });
    // Builds a locator that is resolved at each use, so it finds rows of whichever folder is open
    // then.
    const row = (text: string) => page.locator(".item-list").getByRole("row").filter({ hasText: text });
    await page.getByRole("treeitem", { name: "shopfiles" }).dblclick();
    await page.getByRole("treeitem", { name: "copies-from" }).dblclick();

    await page.getByRole("button", { name: "Upload…" }).click();
    await page.getByRole("combobox").first().fill(`${local}/`);
    await page.keyboard.press("Enter");
    await page.getByRole("option", { name: "2026" }).click();
    // The modifier adds b.txt to the selection instead of replacing the folder 2026 in it.
    await page.getByRole("option", { name: "b.txt" }).click({ modifiers: ["ControlOrMeta"] });
    await page.getByRole("button", { name: "Options" }).click();
    // The Kind field exists only after the backend's offer has arrived; the call waits for it.
    await page.getByLabel("Kind").selectOption("append");
    await page.getByLabel("New name", { exact: true }).fill("owner");
    await page.getByLabel("Value of owner").fill("Eva");
    await page.getByRole("button", { name: "Upload 2 items" }).click();
    // 2026/d.txt has 10 bytes and b.txt has 5, which makes 15. The files a.txt and c.txt weren't
    // selected.
    await transfers.getByText("Done, 2 files, 15 bytes").waitFor();
    const uploaded = await source!.getBlobClient("2026/d.txt").getProperties();
    // No content type was entered, so text/plain has to come from the file's name.
    expect(uploaded).toMatchObject({ blobType: "AppendBlob", metadata: { owner: "Eva" }, contentType: "text/plain" });

    await row("b.txt").click();
    await page.keyboard.press("Control+C");
    await page.getByText("b.txt can be pasted into any folder").waitFor();
    await page.keyboard.press("Control+V");
    // Pasting into the folder the file came from makes a copy under a new name, without a
    // question.
    await row("b copy.txt").waitFor();

    await page.keyboard.press("Control+A");
    await page.keyboard.press("Control+C");
    // The three are the folder 2026, b.txt and "b copy.txt".
    await page.getByText("3 items can be pasted into any folder").waitFor();
    // Creates the conflict. Its content differs from the source's "b.txt", so an overwrite would
    // show in the check below.
    await target!.getBlockBlobClient("b.txt").upload("other", 5);
    await page.getByRole("treeitem", { name: "copies-to" }).dblclick();
    await row("b.txt").click();
    await page.keyboard.press("Control+V");
    await page.getByText("Already exists: b.txt.").waitFor();
    // Three files are planned and one exists, which leaves two. This button stands for "skip".
    await page.getByRole("button", { name: "Copy the other 2 files" }).click();
    await row("2026").waitFor();
    expect((await target!.getBlobClient("b.txt").downloadToBuffer()).toString()).toBe("other");
    expect((await target!.getBlobClient("2026/d.txt").downloadToBuffer()).toString()).toBe("2026/d.txt");
    await Promise.all([source!.delete(), target!.delete()]);
}, 90_000);
