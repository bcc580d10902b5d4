/*
 * Walks through the dependency viewer in the application's window, with a SQLite file in which the
 * view "dear" reads the table "product". The steps build on each other: the tree opens the viewer,
 * the keyboard moves the centre, and the list opens the rows.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    database.exec("create table product(id integer primary key, name text); create view dear as select * from product where id > 5");
    database.close();
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file }]));
});

test("keys lead from an object to the ones that need it, and back", async () => {
    const { page } = window;
    const row = (label: string) => page.getByRole("treeitem").filter({ has: page.getByText(label, { exact: true }) });
    await row("Shop").locator(".twist").click();
    await row("Tables").locator(".twist").click();
    await row("product").click({ button: "right" });
    await page.getByRole("menuitem", { name: "Dependencies" }).click();
    await page.getByText("1 object needs product.").waitFor();
    // The view needs the table, so its box is to the right of the centre.
    await page.keyboard.press("ArrowRight");
    await page.getByText("view, reads product").waitFor();
    await page.keyboard.press("Enter");
    // The sentence and the smaller one after it are neighbouring elements without a space between
    // them, so their texts run together.
    await page.getByText("Nothing needs dear.It needs 1 itself.").waitFor();
    await page.getByText("List", { exact: true }).click();
    await page.getByRole("row", { name: "product table Reads product" }).click();
    await page.keyboard.press("Shift+F10");
    await page.getByRole("menuitem", { name: "Show its rows" }).click();
    await page.getByRole("grid", { name: "Rows of product" }).waitFor();
    // Closing the rows brings the viewer to the front again, where the way back still holds
    // "product".
    await page.keyboard.press("Control+W");
    await page.keyboard.press("Alt+ArrowLeft");
    await page.getByText("1 object needs product.").waitFor();
});
