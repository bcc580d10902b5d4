/*
 * Drives a real window against the storage emulator and checks the panel for file properties, the
 * signing dialog and the access dialog. The tests share one emulator and one container name, so
 * each begins with filledContainer, which puts the container back into a known state. The window
 * starts with a tab on that container, and openWithAccount then gives it access to the account.
 * What the user would see is checked in the page, while what was really stored is read through the
 * storage SDK.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ContainerClient } from "@azure/storage-blob";
import { expect, test } from "vitest";
import { accessPolicies } from "../../../backend/azure-storage/properties/sdkPropertiesPort.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients, leadAccountTo } from "../../../tools/storageEmulator.ts";
import { openWithAccount } from "../../../tools/storageWindow.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const name = "properties-panel";
/**
 * Prepares the user data folder: no connections, and one tab that already shows the container, so
 * no test has to navigate there.
 */
const window = windowForEachTest((userData) => {
    writeFileSync(join(userData, "connections.json"), "[]");
    mkdirSync(join(userData, "workspace"));
    // The account and container must be the ones that filledContainer fills, otherwise the tab
    // would list another place.
    const state = { holder: { account: "shopfiles", kind: "container", name } };
    const tab = { id: "files", kind: "folder", title: "Folder 1", subject: name, state };
    // activeId has to equal the tab's id, so that this tab is the one in front.
    writeFileSync(join(userData, "workspace/workspace.json"), JSON.stringify({ tabs: [tab], closed: [], activeId: "files" }));
});

/**
 * Returns the container with exactly three files, one of them in a folder. Whatever an earlier
 * test or run left there is removed first, as create fails for a container that exists.
 */
async function filledContainer(): Promise<ContainerClient> {
    const container = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient(name);
    await container.deleteIfExists();
    await container.create();
    for (const path of ["one.txt", "two.txt", "in/three.txt"]) {
        // Each file contains its own path. The paths are ASCII, so their length is also the number
        // of bytes that upload needs, and a test can recognize a file by its content. The value of
        // Name differs from file to file, while from is the same in all three.
        await container.getBlockBlobClient(path).upload(path, path.length, { metadata: { Name: path, from: "shop" } });
    }
    return container;
}

// Selects two files and a folder with a third, changes some properties for all of them and leaves
// Name alone. Each file must then keep its own Name and have the new values for the rest.
test("properties that differ among the selected files stay as they are unless the user changes them", async () => {
    const container = await filledContainer();
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    await page.getByRole("row", { name: "one.txt" }).click();
    await page.getByRole("row", { name: "two.txt" }).click({ modifiers: ["Control"] });
    // Without exact, Playwright would accept every row whose name merely contains "in".
    await page.getByRole("row", { name: "in", exact: true }).click({ modifiers: ["Control"] });
    // The selection is two files and a folder. Counting finds the file in the folder, which is why
    // the button below speaks of 3 files.
    await page.getByRole("button", { name: "Count the files" }).click();
    // The three values of Name have nothing in common to show, so the field has only a
    // placeholder. It isn't filled in below, and that must not be taken for a wish to empty it.
    expect(await page.getByRole("textbox", { name: "Name", exact: true }).getAttribute("placeholder")).toBe("They differ");
    await page.getByRole("textbox", { name: "from" }).fill("here");
    await page.getByRole("textbox", { name: "Content type" }).fill("text/plain");
    await page.getByRole("combobox", { name: "Tier" }).selectOption("Cool");
    await page.getByRole("button", { name: "Change 3 files" }).click();
    await page.getByText(`3 files in ${name} changed.`).waitFor();
    // The button disappears once no change is left to apply.
    await page.getByRole("button", { name: /^Change \d/ }).waitFor({ state: "detached" });
    for (const path of ["one.txt", "two.txt", "in/three.txt"]) {
        // The key was written as Name and comes back as name, because metadata travels in HTTP
        // headers, whose names don't depend on case.
        const { metadata, contentType, accessTier } = await container.getBlobClient(path).getProperties();
        expect({ metadata, contentType, accessTier }).toEqual({
            metadata: { name: path, from: "here" },
            contentType: "text/plain",
            accessTier: "Cool",
        });
    }
}, 60_000);

// Leaves typed values unapplied, first across a closed window and then across a change of
// selection, and finally applies those of one file while another is selected.
test("changes that haven't been applied survive closing the window", async () => {
    const container = await filledContainer();
    await openWithAccount(window, emulatorAccess(emulator));
    // A function rather than a constant, because window.page is read again at each use and the
    // window is closed and reopened in between.
    const from = () => window.page.getByRole("textbox", { name: "from" });
    await window.page.getByRole("row", { name: "one.txt" }).click();
    await from().fill("typed");
    await window.page.getByRole("row", { name: "two.txt" }).click();
    // Waits until the window marks the unapplied change before closing it.
    await window.page.getByRole("img", { name: "Not saved" }).waitFor();
    await window.page.close();
    await window.open();
    await window.page.getByRole("row", { name: "one.txt" }).click();
    // The field is filled some time after the click, so the value is polled instead of read once.
    await expect.poll(() => from().inputValue()).toBe("typed");
    await window.page.getByRole("row", { name: "two.txt" }).click();
    // From here both files have a change of their own: "typed" for one.txt and "other" for
    // two.txt. Going back to one.txt shows that the second didn't replace the first.
    await from().fill("other");
    await window.page.getByRole("row", { name: "one.txt" }).click();
    await expect.poll(() => from().inputValue()).toBe("typed");
    // Another file is selected before the response has arrived. The changes to it stay.
    const next = await window.page.getByRole("row", { name: "two.txt" }).elementHandle();
    // Both events are sent within one call in the page. Scripts there run to their end before a
    // response can be handled, so the selection is certain to change while the request is under
    // way. Two separate Playwright clicks would leave that to chance.
    await window.page.getByRole("button", { name: "Change 1 file" }).evaluate((button: HTMLElement, row) => {
        button.click();
        // The event bubbles so that a listener on an element around the row receives it too.
        row!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, button: 0 }));
    }, next);
    // Applying reached one.txt with its own value, although two.txt was selected by then.
    await expect.poll(async () => (await container.getBlobClient("one.txt").getProperties()).metadata?.from).toBe("typed");
    await expect.poll(() => from().inputValue()).toBe("other");
    await window.page.getByRole("row", { name: "one.txt" }).click();
    // Back on one.txt there is nothing left to apply, so its change was dropped after it had been
    // stored.
    await window.page.getByRole("button", { name: /^Change \d/ }).waitFor({ state: "detached" });
}, 60_000);

// Uses two accounts with the same container and file name, so that only the account can tell the
// changes apart.
test("changes that haven't been applied stay with the account in which they were made", async () => {
    await filledContainer();
    const otherContainer = (await emulatorClients(emulator).blob("shopbackup")).getContainerClient(name);
    await otherContainer.createIfNotExists();
    // The value "elsewhere" differs from both the stored "shop" and the typed "typed", so the
    // field shows which file it belongs to.
    await otherContainer.getBlockBlobClient("one.txt").upload("one", 3, { metadata: { from: "elsewhere" } });
    await openWithAccount(window, emulatorAccess(emulator));
    const { page } = window;
    const from = page.getByRole("textbox", { name: "from" });
    await page.getByRole("row", { name: "one.txt" }).click();
    await from.fill("typed");
    // Goes to the other account, where the typed value must not appear, and back to the first,
    // where it must still be there.
    for (const [account, shown, other] of [
        ["shopbackup", "elsewhere", "detached"],
        ["shopfiles", "typed", "visible"],
    ] as const) {
        await leadAccountTo(page, emulator, account);
        await page.getByRole("tab", { name }).click();
        // Only one of the accounts has this file, so this shows whose folder is listed.
        await page.getByRole("row", { name: "two.txt" }).waitFor({ state: other });
        await page.getByRole("row", { name: "one.txt" }).click();
        await expect.poll(() => from.inputValue()).toBe(shown);
    }
    // filledContainer only recreates the container in shopfiles, so this one has to be removed
    // here.
    await otherContainer.delete();
}, 60_000);

test("a signed address is copied to the clipboard, and unchanged access settings can't be saved", async () => {
    const container = await filledContainer();
    const acl = accessPolicies(container);
    // The expiry time has seven decimal places, more than a Date can hold. The comparison at the
    // end of the test therefore also shows that saving leaves them as they were.
    const readers = { id: "readers", expiresOn: "2099-01-01T00:00:00.1234567Z", permissions: "rl" };
    // Each write is given the changed value of a read just before it.
    await acl.write({ publicAccess: "none", policies: [readers] }, (await acl.read()).changed);
    await openWithAccount(window, emulatorAccess(emulator));
    const { page, context } = window;
    // Needed for reading the clipboard in the page further down.
    await context.grantPermissions(["clipboard-read", "clipboard-write"]);

    await page.getByRole("row", { name: "one.txt" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Signed address" }).click();
    const until = page.getByRole("textbox", { name: "Until" });
    await until.fill("2026-12-31 10:00");
    expect(await page.getByRole("button", { name: "Create and copy it" }).isDisabled()).toBe(true);
    await page.getByText("This expiry time has passed, so nobody could use the address.").waitFor();
    await page.getByLabel("Signed by").selectOption("readers");
    await page.getByRole("button", { name: "Create and copy it" }).click();
    await page.getByText("Copied the signed address for one.txt.").waitFor();
    const address = await page.evaluate(() => navigator.clipboard.readText());
    // The request carries no credentials besides the address itself, and the content of one.txt is
    // its own path.
    expect(await (await fetch(address)).text()).toBe("one.txt");

    await page.getByRole("row", { name: "one.txt" }).click({ modifiers: ["Control"] });
    await page.getByRole("button", { name: "Who can access it" }).click();
    const save = page.getByRole("button", { name: "Save" });
    expect(await save.isDisabled()).toBe(true);
    const list = page.getByRole("checkbox", { name: "List" });
    // Unticking turns "rl" into "r", and ticking again gives "rl". That equals the stored policy,
    // so there is still nothing to save.
    await list.uncheck();
    await list.check();
    expect(await save.isDisabled()).toBe(true);
    await page.getByRole("checkbox", { name: "Write" }).check();
    // Changes that others have made in the meantime stay.
    const others = { id: "others", expiresOn: "2099-01-01T00:00:00.1234567Z", permissions: "r" };
    // Stored behind the dialog's back, after it has read the policies. The first click on Save
    // therefore doesn't finish the job: the dialog offers Refresh, which brings in the new policy.
    await acl.write({ publicAccess: "none", policies: [readers, others] }, (await acl.read()).changed);
    await save.click();
    await page.getByRole("button", { name: "Refresh" }).click();
    await page.getByRole("listitem", { name: "others" }).waitFor();
    // The tick at Write was made before the refresh and isn't repeated, so the dialog has to keep
    // it.
    await save.click();
    await page.getByText(`Access to ${name} has been changed.`).waitFor();
    // The letters follow the order of permissionLetters: w has place 3 and l place 6, so adding w
    // to "rl" gives "rwl" and not "rlw". The policy of the others is still there, unchanged.
    expect((await acl.read()).policies).toEqual([{ ...readers, permissions: "rwl" }, others]);
}, 60_000);
