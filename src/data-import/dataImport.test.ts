/*
 * Runs imports through the app's window, from a chosen or dropped file to the stored rows. Before
 * a test, the setup callback fills a user data folder with a SQLite database and a connection to
 * it, and notes the folder for the helpers. The tests then work the page as a user would, and
 * `rows` checks the result in the database itself, not in what the window shows.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

let folder = "";
const window = windowForEachTest((userData) => {
    folder = userData;
    const file = join(userData, "shop.db");
    // `checked_by` refuses NULL and has no default, so an import into this table can't start until
    // something goes into it. `counted` accepts NULL.
    new DatabaseSync(file).exec("create table stock(shelf text not null, counted integer, checked_by text not null)");
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file }]));
});

function rows(query: string): unknown[] {
    const database = new DatabaseSync(join(folder, "shop.db"));
    const found = database.prepare(query).all();
    database.close();
    return found.map((row) => ({ ...(row as object) }));
}

/**
 * Writes the file first, since the dialog is given its full path and has to find it there.
 */
async function choose(name: string, content: string | Buffer): Promise<void> {
    const { page } = window;
    const path = join(folder, name);
    writeFileSync(path, content);
    await page.keyboard.press("F1");
    await page.keyboard.type("Import a file into");
    await page.keyboard.press("Enter");
    await page.getByLabel("Find in this folder, or type a path").fill(path);
    await page.keyboard.press("Enter");
}

test("a file becomes a new table: the user settles ambiguous dates, and rows that don't fit are listed and left out", async () => {
    const { page } = window;
    // Row 0 is `03/04/2026 07:58;000;0,50;Zoë` and row 1 is `03/04/2026 07:58;001;1,50;` with an
    // empty last cell. The commas are decimal ones, and the dates can be read in two ways.
    const counts = Array.from({ length: 2000 }, (_, at) => `03/04/2026 07:58;00${at};${at},50;${at % 2 ? "" : "Zoë"}\r\n`);
    // Two more lines don't fit: one has `free` as its price, the other has two cells instead of
    // four. In Latin-1, the ë is a single byte that isn't valid UTF-8, so the encoding has to be
    // recognised too.
    await choose("stock count.csv", Buffer.from(`counted at;code;price;by\r\n${counts.join("")}03/04/2026;7;free;x\r\n1;2\r\n`, "latin1"));
    await page.getByText("2 rows don't fit").waitFor();
    await page.getByRole("cell", { name: "Not a number" }).waitFor();
    await page.getByRole("cell", { name: "The other lines have 4" }).waitFor();
    const start = page.getByRole("button", { name: "Import 2,000 rows" });
    // The button already counts the rows that fit, but it stays disabled until the question about
    // the dates is answered.
    await expect.poll(() => start.isDisabled()).toBe(true);

    await page.getByText("Is 03/04/2026 in counted_at 3 April or 4 March?").waitFor();
    await page.getByRole("button", { name: "3 April" }).click();
    await page.getByRole("cell", { name: "2026-04-03 07:58:00" }).first().waitFor();
    await page.getByLabel("Type of code").selectOption("not imported");
    await page.getByLabel("Name of column 3").fill("");
    await page.getByLabel("Name of column 3").pressSequentially("paid_price");
    await start.click();
    await page.getByText("2,000 rows imported into stock_count.").waitFor();
    // `by` is a keyword in SQL, hence the brackets. The price 0,50 has become 0.5, and the empty
    // cell of the second row NULL.
    expect(rows("select counted_at, paid_price, [by] from stock_count limit 2")).toEqual([
        { counted_at: "2026-04-03 07:58:00", paid_price: 0.5, by: "Zoë" },
        { counted_at: "2026-04-03 07:58:00", paid_price: 1.5, by: null },
    ]);
    await page.getByRole("button", { name: "Save these rows as a file" }).click();
    await page.getByText("2 rows in").waitFor();
    // The reason names the column as it is called in the new table, while the headings and cells
    // stay those of the file. The short line keeps just its two cells.
    expect(readFileSync(join(folder, "stock count, left out.csv"), "utf8")).toBe(
        "left out because,counted at,code,price,by\r\npaid_price: Not a number,03/04/2026,7,free,x\r\nThe other lines have 4,1,2\r\n",
    );
    await page.getByRole("button", { name: "Show stock_count" }).click();
    await page.locator(".grid-cell").getByText("2026-04-03 07:58:00").first().waitFor();
});

test("a dropped file is imported even if its tab is closed, and the end is reported", async () => {
    const { page } = window;
    // `Shelf` matches `shelf` because case is ignored, but nothing in the table resembles `who`.
    const content = '[{"Shelf":"A-1","counted":12,"who":"mia"},{"Shelf":"A-2","counted":null,"who":"tom"}]';
    const dataTransfer = await page.evaluateHandle((text) => {
        const data = new DataTransfer();
        data.items.add(new File([text], "shelves.json"));
        return data;
    }, content);
    await page.dispatchEvent("main", "drop", { dataTransfer });
    const start = page.getByRole("button", { name: "Import 2 rows" });
    await expect.poll(() => start.isEnabled()).toBe(true);
    // Both in one step, while the columns are still those of a new table.
    await start.evaluate((button: HTMLButtonElement) => {
        const select = document.querySelector<HTMLSelectElement>('select[aria-label="Table"]')!;
        select.selectedIndex = [...select.options].findIndex(({ text }) => text === "stock");
        select.dispatchEvent(new Event("change", { bubbles: true }));
        button.click();
    });
    // The click came before the columns were planned for `stock`, so it must not start an import.
    // What appears instead is the column that needs a value and gets none.
    await page.getByText("stock needs a value for checked_by.").waitFor();
    await page.getByLabel("Where who goes").selectOption("checked_by");
    await start.click();
    // Closing the tab cancels the reading and checking of its file, but the import has to go on
    // and report its end without the tab.
    await page.getByLabel("Close shelves.json").click();
    await page.getByText("2 rows imported into stock.").waitFor();
    expect(rows("select * from stock")).toEqual([
        { shelf: "A-1", counted: 12, checked_by: "mia" },
        { shelf: "A-2", counted: null, checked_by: "tom" },
    ]);
});
