/*
 * Drives the app's window through two comparisons and checks the rows that the grid shows. The
 * user data folder is prepared with two SQLite databases and a list of connections to them, so the
 * expected counts follow from the rows inserted here. The first test goes on to change the target
 * and reads its file to see the outcome. The second compares a table with itself, then replaces
 * one side with a query.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

/**
 * Stops in the middle of a statement, so that each database adds its own rows. The numeric type
 * turns 20.0 into 20, which makes Mug equal on both sides.
 */
const rows = "create table product(id integer primary key, name text, price numeric); insert into product values";

const window = windowForEachTest((userData) => {
    // With live as the target, rows 1 and 2 are changed, row 3 is extra and row 5 is missing: four
    // differences.
    const connections = Object.entries({
        live: `${rows} (1, 'Atlas', 12.5), (2, 'Lamp', 59), (3, 'Calendar 2025', 9), (4, 'Mug', 20.0)`,
        test: `${rows} (1, 'Atlas', 13.9), (2, 'Desk lamp', 59), (4, 'Mug', 20), (5, 'Calendar 2027', 9)`,
    }).map(([name, texts]) => {
        const file = join(userData, `${name}.db`);
        const database = new DatabaseSync(file);
        database.exec(texts);
        database.close();
        return { id: name, engine: "sqlite", name: `Shop ${name}`, file };
    });
    writeFileSync(join(userData, "connections.json"), JSON.stringify(connections));
});

test("two tables can be chosen in the tree, and the ticked rows become equal", async () => {
    const { page, userData } = window;
    const row = (label: string) => page.getByRole("treeitem").filter({ has: page.getByText(label, { exact: true }) });
    // Opening the second connection adds a second "Tables" entry below the first, so the position
    // in the list also picks the right entry.
    for (const [at, name] of ["Shop live", "Shop test"].entries()) {
        await row(name).locator(".twist").click();
        await row("Tables").nth(at).locator(".twist").click();
    }
    // The table chosen first becomes the target, so the statements later are for Shop live.
    await row("product").nth(0).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Compare with another from the tree" }).click();
    await page.getByText("Now choose the other table").waitFor();
    await row("product").nth(1).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Compare its rows with product" }).click();

    const grid = page.getByRole("grid", { name: "Rows of product that differ" });
    await grid.waitFor();
    // The header counts as a row, so four differences give five.
    await expect.poll(() => grid.getByRole("row").count()).toBe(5);
    await page.getByRole("radio", { name: "Only in Shop test 1" }).check({ force: true });
    await expect
        .poll(() => grid.getByRole("row").allTextContents())
        .toEqual([expect.any(String), expect.stringContaining("Calendar 2027")]);
    await page.getByRole("radio", { name: "All 4" }).check({ force: true });
    await expect.poll(() => grid.getByRole("row").count()).toBe(5);
    // Deletions must be ticked by the user. The keys untick the first row.
    await page.getByText("3 statements for Shop live").waitFor();
    // Two changed rows and one missing row are ticked at first, which makes 3 statements. Without
    // Atlas, 2 are left.
    await grid.press("Space");
    await page.getByText("2 statements for Shop live").waitFor();
    // Ticks the one extra row, Calendar 2025, which brings the count back to 3.
    await page.getByLabel("Delete 1").check();
    await page.getByText("DELETE FROM product WHERE id = 3;").waitFor();
    await page.getByRole("button", { name: "Run on Shop live…" }).click();
    await page.getByRole("button", { name: "Make 3 changes" }).click();
    // The row that was left out still differs, but isn't ticked again.
    await page.getByText("Nothing to change on Shop live").waitFor();
    // The header and Atlas.
    await expect.poll(() => grid.getByRole("row").count()).toBe(2);

    // Reads the file itself, not what the grid says. Atlas keeps its price of 12.5 because it was
    // unticked, and returnArrays gives each row as a plain array.
    const database = new DatabaseSync(join(userData, "live.db"), { returnArrays: true });
    expect(database.prepare("select * from product").all()).toEqual([
        [1, "Atlas", 12.5],
        [2, "Desk lamp", 59],
        [4, "Mug", 20],
        [5, "Calendar 2027", 9],
    ]);
    database.close();
});

test("F5 compares the query that has just been typed", async () => {
    const { page } = window;
    const row = (label: string) => page.getByRole("treeitem").filter({ has: page.getByText(label, { exact: true }) });
    await row("Shop live").locator(".twist").click();
    await row("Tables").locator(".twist").click();
    // Both entries are chosen on the same table, so it is target and source at once and all rows
    // are equal.
    for (const entry of ["Compare with another from the tree", "Compare its rows with product"]) {
        await row("product").click({ button: "right" });
        await page.getByRole("menuitem", { name: entry }).click();
    }
    await page.getByText("All 4 rows are equal.").waitFor();
    await page.getByRole("button", { name: "Choose columns, key and what counts as equal" }).click();
    await page.getByRole("button", { name: "Rows that may be changed" }).click();
    await page.getByText("The rows of a query").click();
    await page.getByRole("textbox", { name: "Rows that may be changed: query" }).fill("select * from product where id < 3");
    // Focus is still in the text box here, so the typed query has to count without leaving the box
    // first.
    await page.keyboard.press("F5");
    const grid = page.getByRole("grid", { name: "Rows of a query and product that differ" });
    // The query leaves rows 1 and 2 in the target, so 3 and 4 exist only in the source: two rows
    // and the header.
    await expect.poll(() => grid.getByRole("row").count()).toBe(3);
});
