/*
 * Drives the application's window against a storage emulator in one long scenario: adding an
 * account, testing it with its saved key and a wrong one, changing the assistant's permission
 * while the form is open, and adding a container by signed address. The steps build on the
 * accounts that earlier ones saved, so their order matters. Results are checked on the page and in
 * the accounts file in the user data directory.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { ContainerSASPermissions } from "@azure/storage-blob";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { addStorageAccount, emulatorClients } from "../../tools/storageEmulator.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const emulator = (await databaseServer("storage", "windows"))!;
const window = windowForEachTest();
/**
 * The exact match keeps "shopfiles" from also finding the later row "account-form in shopfiles".
 */
const row = (label: string): Locator => window.page.getByRole("treeitem").filter({ has: window.page.getByText(label, { exact: true }) });

test("an account pasted as a connection string appears in the tree with its contents, and keeps its key", async () => {
    const blob = await emulatorClients(emulator).blob("shopfiles");
    const container = blob.getContainerClient("account-form");
    // The container must exist before the account is added, because the tree is expected to list
    // it right away.
    await container.createIfNotExists();
    const { page, userData } = window;
    await addStorageAccount(page, emulator);
    await row("account-form").waitFor();
    // The key must not reach this file, neither inside the pasted text nor as a field of its own.
    expect(readFileSync(join(userData, "storageAccounts.json"), "utf8")).not.toMatch(/AccountKey|"key":/);

    await row("shopfiles").click();
    await page.keyboard.press("F2");
    // No key has been typed in this form, so success shows that the test uses the saved one.
    await page.getByRole("button", { name: "Test", exact: true }).click();
    await page.getByRole("heading", { name: "The account can be reached." }).waitFor();
    await page.getByRole("textbox", { name: "Key", exact: true }).fill("d3Jvbmc=");
    await page.getByRole("button", { name: "Test", exact: true }).click();
    await page.getByRole("heading", { name: /^The service doesn't accept this key/ }).waitFor();

    // Permissions that are removed from the assistant while the form is open stay removed.
    const kept = (): { assistant?: string }[] => JSON.parse(readFileSync(join(userData, "storageAccounts.json"), "utf8")) as [];
    const letAssistant = async (access: string): Promise<void> => {
        await page.keyboard.press("F1");
        await page.keyboard.type("Assistant settings: what it may do");
        await page.getByRole("option", { name: "Assistant settings: what it may do" }).click();
        await page.getByLabel("What the assistant may do on shopfiles").selectOption(access);
    };
    // The wrong key has to be gone before saving, or it would be saved with the account.
    await page.getByRole("textbox", { name: "Key", exact: true }).fill("");
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await letAssistant("read");
    // The file is written some time after the selection, so it is polled.
    await expect.poll(kept).toMatchObject([{ assistant: "read" }]);
    await row("shopfiles").click();
    await page.keyboard.press("F2");
    // The form must be open while the permission is still "read", or the draft would have nothing
    // outdated to bring back.
    await page.getByRole("button", { name: "Test", exact: true }).waitFor();
    await letAssistant("");
    await expect.poll(() => kept()[0]!.assistant).toBeUndefined();
    await row("shopfiles").click();
    await page.keyboard.press("F2");
    // Saving the new name must not restore "read". saveDraft therefore takes the permission from
    // the saved account and not from the draft.
    await page.getByRole("textbox", { name: "Name", exact: true }).fill("Shop files");
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await expect.poll(kept).toMatchObject([{ name: "Shop files" }]);
    // The new name is already in the file, so this save has been written and a single read is
    // enough.
    expect(kept()[0]!.assistant).toBeUndefined();

    // The signed address of a container gives access to nothing else.
    await page.getByRole("button", { name: "New storage account" }).click();
    await page.getByRole("radio", { name: "Signed address" }).click();
    // The address allows reading and listing in this container for one hour, which is 3,600,000
    // milliseconds.
    const address = await container.generateSasUrl({
        permissions: ContainerSASPermissions.parse("rl"),
        expiresOn: new Date(Date.now() + 3_600_000),
    });
    await page.getByRole("textbox", { name: "Address", exact: true }).fill(address);
    await page.keyboard.press("Tab");
    // The expiry text shows that the form has understood the address, so saving doesn't come too
    // early.
    await page.getByText("Its signature expires on").waitFor();
    await page.getByRole("button", { name: "Save", exact: true }).click();
    // No name was typed, so nameOf joins the container and the account.
    await row("account-form in shopfiles").waitFor();
});
