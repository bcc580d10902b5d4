/*
 * Tests signing in to Azure through the real window, against a local double of the service that
 * the app reaches through a proxy. The double and its certificate have to be ready before a window
 * starts, so they are set up at the top level. The single test is one long path in which each step
 * builds on the one before: sign in with a code, save an account, open a container, switch to the
 * account key, and restart. What was saved is checked in the user data folder, and the rest by
 * what the window shows.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { afterAll, expect, test } from "vitest";
import { startAzureDouble } from "../../tools/azureDouble.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-azure-"));
const user = "anna@shop.example";
const azure = await startAzureDouble(folder, user);
// Node reads this variable only when a process starts, so it takes effect in processes that are
// started later with this environment, not in the test itself.
process.env.NODE_EXTRA_CA_CERTS = azure.certificate;

/**
 * These files are written into the user data folder of the window: no connections, and a proxy
 * that leads to the double.
 */
const window = windowForEachTest((userData) => {
    writeFileSync(join(userData, "connections.json"), "[]");
    writeFileSync(join(userData, "network.json"), JSON.stringify({ proxy: { kind: "http", host: "127.0.0.1", port: azure.proxyPort } }));
});
afterAll(async () => {
    // The double was given this folder, so it ends before the folder is deleted.
    await azure.end();
    rmSync(folder, { recursive: true });
});
/**
 * Matches the label exactly, so that "shopfiles" doesn't also find rows whose label merely
 * contains it.
 */
const row = (label: string): Locator => window.page.getByRole("treeitem").filter({ has: window.page.getByText(label, { exact: true }) });

test("a signed-in user can choose from the accounts of all subscriptions, and account keys are only used on request", async () => {
    const { page, userData } = window;
    await page.getByRole("button", { name: "New storage account" }).click();
    await page.getByRole("radio", { name: "Sign-in" }).click();
    await page.getByRole("textbox", { name: "App id" }).fill("pelquin");
    // The code counts as not typed until the window has shown it. Otherwise the sign-in could
    // finish before the heading is seen.
    azure.entra.hasTypedCode = false;
    await page.getByRole("button", { name: "With a code" }).click();
    await page.getByRole("heading", { name: "Type SHOP2027 at login.shop.example/device" }).waitFor();
    azure.entra.hasTypedCode = true;
    // Waits for "attached", because Playwright doesn't regard the options of a closed list as
    // visible.
    await page.getByRole("combobox", { name: "Signed in as" }).getByRole("option", { name: user }).waitFor({ state: "attached" });
    await page.getByRole("button", { name: /^shoparchive/ }).waitFor();
    await page.getByRole("button", { name: /^shopfiles/ }).click();
    await page.getByRole("button", { name: "Test", exact: true }).click();
    await page.getByRole("heading", { name: "The account can be reached." }).waitFor();
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await row("shopfiles").waitFor();
    // A function, so that each check reads the file again and sees what was saved last.
    const saved = () => JSON.parse(readFileSync(join(userData, "storageAccounts.json"), "utf8"));
    expect(saved()).toMatchObject([{ access: "signIn" }]);

    // The user doesn't have to wait for the list.
    await row("shopfiles").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Open a container by name…" }).click();
    await page.getByRole("textbox", { name: "Name", exact: true }).fill("invoices");
    await page.keyboard.press("Enter");
    await page.getByText(`Signed in as ${user}`).waitFor();

    await row("shopfiles").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Use its key…" }).click();
    await page.getByRole("button", { name: "Use the key" }).click();
    await page.getByText("shopfiles now uses its key.").waitFor();
    expect(saved()).toMatchObject([{ access: "key", hasSecret: true }]);

    // Without a keyring, the user enters the key once per start, when it is first needed: here for the open container.
    await page.close();
    await window.app.end();
    await window.start();
    await window.open();
    // Uses `window.page` from here on, since the `page` from the beginning was closed before the
    // restart.
    await window.page.getByRole("heading", { name: "What is the key of shopfiles?" }).waitFor();
    await window.page.getByRole("button", { name: "Not now" }).click();
    await window.page.getByRole("tabpanel").getByText("shopfiles can't be reached without its key.").waitFor();
});
