import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import type { Locator } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { startAzureDouble } from "../../tools/azureDouble.ts";
import { madeUpToken } from "../../tools/entraDouble.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-azure-"));
const azure = await startAzureDouble(folder);
const token = {
    accessToken: madeUpToken("https://storage.azure.com", "anna@shop.example"),
    expires_on: Math.floor(Date.now() / 1000) + 3600,
    tokenType: "Bearer",
};
writeFileSync(join(folder, "az"), `#!/bin/sh\necho '${JSON.stringify(token)}'\n`);
chmodSync(join(folder, "az"), 0o755);
process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
process.env.NODE_EXTRA_CA_CERTS = azure.certificate;

const window = windowForEachTest((userData) => {
    writeFileSync(join(userData, "connections.json"), "[]");
    writeFileSync(join(userData, "network.json"), JSON.stringify({ proxy: { kind: "http", host: "127.0.0.1", port: azure.proxyPort } }));
});
afterAll(async () => {
    await azure.end();
    rmSync(folder, { recursive: true });
});
const row = (label: string): Locator => window.page.getByRole("treeitem").filter({ has: window.page.getByText(label, { exact: true }) });

test("who has signed in is offered the accounts of all subscriptions, and goes on by their key only on demand", async () => {
    const { page, userData } = window;
    await page.getByRole("button", { name: "New storage account" }).click();
    await page.getByRole("radio", { name: "Sign-in" }).click();
    await page.getByRole("button", { name: "As in the az tool" }).click();
    await page.getByRole("combobox", { name: "Signed in as" }).waitFor();
    await page.getByRole("button", { name: /^shoparchive/ }).waitFor();
    await page.getByRole("button", { name: /^shopfiles/ }).click();
    await page.getByRole("button", { name: "Test", exact: true }).click();
    await page.getByRole("heading", { name: "The account answers." }).waitFor();
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await row("shopfiles").waitFor();
    const saved = () => JSON.parse(readFileSync(join(userData, "storageAccounts.json"), "utf8"));
    expect(saved()).toMatchObject([{ access: "signIn" }]);

    await row("shopfiles").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Use its key…" }).click();
    await page.getByRole("button", { name: "Use the key" }).click();
    await page.getByText("shopfiles is reached by its key.").waitFor();
    expect(saved()).toMatchObject([{ access: "key", hasSecret: true }]);

    // Without a keyring the key has to be given once a start.
    await page.close();
    await window.app.end();
    await window.start();
    await window.open();
    await row("shopfiles").locator(".twist").click();
    await window.page.getByRole("heading", { name: "What is the key of shopfiles?" }).waitFor();
    await window.page.getByRole("button", { name: "Leave it" }).click();
    await window.page.getByText("shopfiles can't be reached without its key.").waitFor();
});
