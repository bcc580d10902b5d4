/*
 * Follows a blueprint through the whole application, with real files and a real window. A small
 * SQLite database is written to a folder, changed, written again and finally used to create a
 * second database. The steps build on each other: the second write needs the files of the first,
 * and the new database is created from what the second write left.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

/**
 * Prepares the user's folder with a database, a place for the blueprint and a saved connection.
 * The table region has a row to copy, while gone exists only to be dropped later.
 */
const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    database.exec(
        "create table region (id integer primary key, name text); insert into region values (1, 'North'); create table gone (id int)",
    );
    // Closed here so that the test's own handle doesn't stay open on the file while the
    // application uses it.
    database.close();
    mkdirSync(join(userData, "drawn"));
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file }]));
});

/**
 * Types a path into the open file dialog and confirms it with Enter. It serves for files that
 * exist and for those still to be created.
 */
async function chooseFile(path: string): Promise<void> {
    await window.page.locator(".file-dialog input").first().fill(path);
    await window.page.keyboard.press("Enter");
}

test("a blueprint is written to a folder, follows the database's changes, and can create another database", async () => {
    const { page, userData } = window;
    const manifest = join(userData, "drawn", "blueprint.json");
    await page.getByRole("treeitem").filter({ hasText: "Shop" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Write a blueprint" }).click();
    await page.getByRole("checkbox", { name: "Write the rows of region, too" }).check();
    await page.getByRole("button", { name: "Choose a place" }).click();
    await page.getByRole("menuitem", { name: "A folder" }).click();
    await chooseFile(manifest);
    await page.getByRole("button", { name: "Write to drawn" }).click();
    await page.getByText("5 files are in drawn.").waitFor();
    // Checks the row itself on disk, since the count of files alone wouldn't show that the rows of
    // region were included.
    expect(readFileSync(join(userData, "drawn", "data", "region.sql"), "utf8")).toContain("    (1, 'North')\n");

    // Changes the database behind the application's back, so the script of gone becomes obsolete
    // at the next write.
    const database = new DatabaseSync(join(userData, "shop.db"));
    database.exec("drop table gone");
    database.close();
    await page.getByRole("button", { name: "Write to drawn" }).click();
    await page.getByText("Remove 1 file of objects that no longer exist?").waitFor();
    await page.getByRole("button", { name: "Remove 1 file" }).click();
    const drawn = (): string[] => readdirSync(join(userData, "drawn"), { recursive: true, encoding: "utf8" });
    // Polls because the click returns before the backend has removed the file. Names are searched
    // in all subfolders.
    await expect.poll(() => drawn().filter((name) => name.includes("gone"))).toEqual([]);

    await page.keyboard.press("F1");
    await page.keyboard.type("Create a database from");
    await page.keyboard.press("Enter");
    await chooseFile(manifest);
    await page.getByText("region.sql").first().waitFor();
    await page.getByRole("button", { name: "a new file" }).click();
    await chooseFile(join(userData, "built.db"));
    await page.getByRole("button", { name: "Create built.db" }).click();
    await page.getByText("built.db has been created from the blueprint.").waitFor();
    const built = new DatabaseSync(join(userData, "built.db"), { readOnly: true });
    // A single entry proves that gone wasn't created. The integer primary key of region adds none,
    // because SQLite uses the rowid for it instead of a separate index.
    expect(built.prepare("select name from sqlite_schema").all()).toHaveLength(1);
    expect({ ...(built.prepare("select * from region").get() as object) }).toEqual({ id: 1, name: "North" });
    built.close();
});
