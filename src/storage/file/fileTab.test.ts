/*
 * Drives the file tab in a real window against a storage emulator, and checks the results both on
 * the page and through the service's own client. The single test is one long story: versions, then
 * the lease, then the account's setting for deleted items. Each part starts from what the part
 * before it left behind, so the steps can't be reordered or run alone. Changes by "somebody else"
 * are made with the client, behind the window's back.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageHistory } from "../../../tools/storageHistory.ts";
import { openWithAccount } from "../../../tools/storageWindow.ts";
import { windowForEachTest } from "../../../tools/windowTest.ts";

/**
 * Started while the module loads, because the clients below are made from it.
 */
const history = await startStorageHistory((await databaseServer("storage", "windows"))!);
const service = await emulatorClients(history).blob("shopfiles");
const container = service.getContainerClient("file-tab");
const blob = container.getBlockBlobClient("price list.csv");
const window = windowForEachTest();
/**
 * Matches a part of the row's text. The uploads have 5, 10 and 13 bytes, so "5 bytes" fits only
 * the first of them.
 */
const row = (text: string) => window.page.getByRole("row").filter({ hasText: text });
const button = (name: string) => window.page.getByRole("button", { name, exact: true });

afterAll(history.end);

test("earlier contents can be restored and read, and a lease is only broken after a confirmation", async () => {
    await container.createIfNotExists();
    const { versionId } = await blob.upload("first", 5);
    await blob.upload("the second", 10);
    await blob.upload("the third one", 13);
    // Deletes only the first version. The current content, "the third one", stays and is what the
    // comparison shows later.
    await blob.withVersion(versionId!).delete();
    await openWithAccount(window, emulatorAccess(history));
    const { page } = window;
    await page.getByRole("treeitem", { name: "shopfiles" }).dblclick();
    await page.getByRole("treeitem", { name: "file-tab" }).dblclick();
    await row("price list.csv").dblclick();

    await row("Deleted").click();
    await button("Restore 1 deleted item").click();
    // The row has to lose its mark before the restored version is opened.
    await row("Deleted").waitFor({ state: "detached" });
    await row("5 bytes").dblclick();
    await page.getByText("first", { exact: true }).waitFor();
    await page.getByLabel("Compare with the current content").check();
    await page.locator(".modified").getByText("the third one").waitFor();
    await button("Save").click();
    // The message covers the panel for a while.
    await page.getByText(/^5 bytes in /).waitFor();
    await page.getByText(/^5 bytes in /).waitFor({ state: "detached" });
    // The blob's name is followed by more in the saved file's name, so only its beginning is
    // compared.
    const saved = readdirSync(window.userData).find((name) => name.startsWith("price list "));
    expect(readFileSync(join(window.userData, saved!), "utf8")).toBe("first");
    await button("Make it the current one").click();
    await page.getByRole("heading", { name: "The file", exact: true }).waitFor();
    expect((await blob.downloadToBuffer()).toString()).toBe("first");

    await button("Take it").click();
    await page.getByRole("menuitem", { name: "while Pelquin runs" }).click();
    await page.getByText("You hold the lease of price list.csv").waitFor();
    // The client sends no lease ID, so the refusal proves that the service itself knows the lease.
    await expect(blob.upload("theirs", 6)).rejects.toMatchObject({ code: "LeaseIdMissing" });
    await button("Release it").click();
    await page.getByText("Nobody holds the lease").waitFor();

    // -1 asks for a lease without an end, so it can't expire during the test. The window learns of
    // it through F5.
    await blob.getBlobLeaseClient().acquireLease(-1);
    await page.keyboard.press("F5");
    await button("Break it…").click();
    // Cancelling must leave the lease alone, which is checked on the page and at the service.
    await page.keyboard.press("Escape");
    await page.getByText("Somebody else holds the lease of price list.csv").waitFor();
    expect((await blob.getProperties()).leaseState).toBe("leased");
    await button("Break it…").click();
    // Two digits pass the pattern in `askSeconds`, but 90 is above the limit of 60.
    await page.getByLabel("Seconds to finish").fill("90");
    await page.keyboard.press("Enter");
    await page.getByText(`"90" isn't a number of seconds from 0 to 60.`).waitFor();
    await page.getByLabel("Seconds to finish").fill("0");
    await page.keyboard.press("Enter");
    await page.getByText("Nobody holds the lease").waitFor();

    await button("Deleted items aren't kept").click();
    // Must happen while the dialog is open, so that the setting the window knows is outdated when
    // 7 is sent.
    await service.setProperties({ deleteRetentionPolicy: { enabled: true, days: 30 } });
    await page.getByLabel("Days").fill("7");
    await page.keyboard.press("Enter");
    await page.getByText("Somebody else has changed this in the meantime").waitFor();
    await button("Leave it as it is now").click();
    await button("Deleted items are kept for 30 days").waitFor();
    expect((await service.getProperties()).deleteRetentionPolicy).toEqual({ enabled: true, days: 30 });
    // The setting belongs to the account and not to this container, so it is turned off again.
    await service.setProperties({ deleteRetentionPolicy: { enabled: false } });
}, 90_000);
