/*
 * Drives the real window through one long story against local doubles: signing in, listing disks,
 * copying one and uploading a VHD. The setup at the top runs once, and each step builds on the one
 * before: the container backs the disks double, which the Azure double then serves. The test adds
 * its disks straight to the double, works only through the page after that, and at the end
 * compares the stored bytes with the file.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { disksDouble } from "../../tools/azureDisks.ts";
import { startAzureDouble } from "../../tools/azureDouble.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorClients } from "../../tools/storageEmulator.ts";
import { diskContent, fixedVhd } from "../../tools/vhdFiles.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-azure-"));
const clients = emulatorClients((await databaseServer("storage", "windows"))!);
const container = (await clients.blob("shopfiles")).getContainerClient("window-disks");
await container.create();
const disks = disksDouble(container);
const azure = await startAzureDouble(folder, "anna@shop.example", disks);
// Node reads this variable only when a process starts, so it counts for processes launched later
// with this environment, not for the one running the tests.
process.env.NODE_EXTRA_CA_CERTS = azure.certificate;
/**
 * 24 * 1024 ** 2 is 25,165,824 bytes, the "24 MB" that the texts below wait for.
 */
const vhd = fixedVhd(diskContent(24 * 1024 ** 2));

const window = windowForEachTest((userData) => {
    writeFileSync(join(userData, "connections.json"), "[]");
    writeFileSync(join(userData, "network.json"), JSON.stringify({ proxy: { kind: "http", host: "127.0.0.1", port: azure.proxyPort } }));
});
// The double ends first, since it was given both the folder and the disks kept with the container.
afterAll(async () => {
    await azure.end();
    await container.delete();
    rmSync(folder, { recursive: true });
});

test("a signed-in user can see the disks, copy one within its region but not elsewhere, and upload a VHD", async () => {
    const { page, userData } = window;
    await disks.add({ name: "ledger-data", properties: { networkAccessPolicy: "DenyAll" } as never }, "disks", vhd);
    await disks.add(
        { name: "shop-data", managedBy: "/subscriptions/shop/machines/DB01", properties: { diskState: "Attached" } as never },
        "disks",
        vhd,
    );
    await disks.add({ name: "shop-data-2026-12-24" }, "snapshots", vhd);

    await page.getByRole("button", { name: "New storage account" }).click();
    await page.getByRole("radio", { name: "Sign-in" }).click();
    await page.getByRole("textbox", { name: "App id" }).fill("pelquin");
    await page.getByRole("button", { name: "With a code" }).click();
    await page.getByRole("button", { name: /^shopfiles/ }).click();
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await page.getByRole("treeitem").filter({ hasText: "Managed disks" }).dblclick();
    // Two entries were added as disks and one as a snapshot. getByText also matches part of a
    // text, so the total size after the counts isn't checked.
    await page.getByText("2 disks, 1 snapshot").waitFor();

    // Only one row begins with this name so far. Once ledger-data-copy exists, the pattern would
    // match both, and Playwright refuses to click when a locator finds two elements.
    await page.getByRole("row", { name: /^ledger-data/ }).click();
    await page.getByRole("button", { name: "Copy…" }).click();
    await page.getByRole("combobox", { name: "Region" }).selectOption("North Europe");
    await page.getByText("denies all network access (DenyAll)").waitFor();
    await page.getByRole("button", { name: "Stay in West Europe" }).click();
    await page.getByText("The copy keeps network access policy DenyAll.").waitFor();
    // Without `exact`, the name would also match the button "Copy…".
    await page.getByRole("button", { name: "Copy", exact: true }).click();
    const transfers = page.getByRole("region", { name: "Transfers" });
    await transfers.getByText("Done, 24 MB").waitFor();
    await page.getByRole("row", { name: /^ledger-data-copy/ }).waitFor();

    // A disk name can't contain a space, so the row to expect is "old-web".
    const local = join(userData, "old web.vhd");
    writeFileSync(local, vhd);
    await page.getByRole("button", { name: "Upload a VHD…" }).click();
    await page.getByRole("combobox").fill(local);
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: "Upload old web.vhd as a managed disk" }).waitFor();
    await page.getByRole("button", { name: "Upload 24 MB" }).click();
    await page.getByRole("row", { name: /^old-web/ }).waitFor();
    // The copy's "Done, 24 MB" is still listed, so the same text must appear twice before the
    // upload has finished too.
    await expect.poll(() => transfers.getByText("Done, 24 MB").count()).toBe(2);
    expect((await disks.contentOf("old-web")).equals(vhd)).toBe(true);
}, 90_000);
