/*
 * Drives the import and export dialogs through the real window, as a user would, and then checks
 * the list of connections and the file that holds them. Both tests pick files through the same
 * file question, in which a full path is typed. They wait for visible results before they read
 * from the disk, because saving goes on after the click.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest();

const press = (name: string): Promise<void> => window.page.getByRole("button", { name, exact: true }).click();
/**
 * Worked out at each call, while a test runs, and not once when the module loads.
 */
const connectionsFile = (): string => join(window.userData, "connections.json");
const saved = (): unknown[] => JSON.parse(readFileSync(connectionsFile(), "utf8")) as unknown[];

async function chooseFile(path: string): Promise<void> {
    await press("Choose a file…");
    await window.page.getByLabel("Find in this folder, or type a path").fill(path);
    await window.page.keyboard.press("Enter");
}

test("connections are imported from another program's file, and unsupported settings are listed", async () => {
    const { page, userData } = window;
    const services = join(userData, "pg_service.conf");
    writeFileSync(services, "[shop]\nhost=db.example\ndbname=shop\nuser=anna\npassword=secret\nkeepalives=1\n[old]\nhost=old.example\n");
    await press("Import connections");
    await chooseFile(services);
    await page.getByText("Not imported: 1").click();
    await page.getByText("Line 6: keepalives of shop").waitFor();
    await page.getByRole("checkbox", { name: /old/ }).uncheck();
    await press("Import 1 connection");
    await page.getByRole("treeitem", { name: "shop" }).waitFor();
    // The array must have exactly one entry, which also proves that the unticked connection was
    // not saved.
    expect(saved()).toEqual([expect.objectContaining({ name: "shop", host: "db.example", database: "shop", hasPassword: true })]);
});

test("connections are exported to an encrypted file and imported again", async () => {
    const { page, userData } = window;
    writeFileSync(connectionsFile(), JSON.stringify([{ id: "a", engine: "pgsql", name: "shop", host: "db.example" }]));
    // The file was written behind the window's back, so the page is loaded again to show the
    // connection.
    await page.reload();
    await page.getByRole("treeitem", { name: "shop" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Export the connection…" }).click();
    await page.getByLabel("With their passwords, encrypted with a passphrase").check();
    await page.getByLabel("Passphrase", { exact: true }).fill("open sesame");
    await page.getByLabel("Repeat it").fill("open sesame");
    await press("Export 1 connection…");
    const sealed = join(userData, "shop.json");
    await page.getByLabel("Name of the file").fill(sealed);
    await page.keyboard.press("Enter");
    await page.getByText(`1 connection exported to ${sealed}.`).waitFor();

    await page.keyboard.press("F1");
    await page.keyboard.type("import conn");
    await page.keyboard.press("Enter");
    await chooseFile(sealed);
    const question = page.getByRole("alertdialog", { name: "What is the passphrase of shop.json?" });
    // The keyboard types into whatever has the focus, so the test waits for the field, here and
    // again after the wrong passphrase.
    await question.locator("input:focus").waitFor();
    await page.keyboard.type("open says me\n");
    await question.getByText("That passphrase is wrong.").waitFor();
    await question.locator("input:focus").waitFor();
    await page.keyboard.type("open sesame\n");
    await page.getByRole("checkbox", { name: /Already saved as shop/ }).check();
    // The saved connection is kept, so the imported one needs a free name: shop is taken and it
    // becomes "shop (2)".
    await page.getByRole("combobox", { name: "The existing connection" }).selectOption("stays next to the new one");
    await press("Import 1 connection");
    await page.getByRole("treeitem", { name: "shop (2)" }).waitFor();
    expect(saved()).toHaveLength(2);
});
