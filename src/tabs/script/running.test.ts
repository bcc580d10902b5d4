/*
 * Drives the real window with keys and clicks to test how scripts run, from choosing a connection
 * to the results, errors, transactions and completion. The setup writes two SQLite databases and
 * the list of connections into the user data folder, and before each test the script gets the Shop
 * connection through the menu. The tests leave the two rows of product as they were: their updates
 * keep the values, and their delete statements must never run. Since the window answers in its own
 * time, nearly every step waits for a visible effect before the next key is pressed.
 */
import { writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import type { Locator } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { windowForAllTests } from "../../../tools/windowTest.ts";

const window = windowForAllTests((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    // The first price is 2^53 + 1, which a JavaScript number can't hold: it would turn into
    // 9007199254740992. The column has no type, so SQLite stores each price as it is written. The
    // second product has no name, so a filter for "Cup" leaves one row of two.
    database.exec(
        "create table product(id integer primary key, name text, price); insert into product values(1, 'Cup', 9007199254740993), (2, null, 2.50)",
    );
    database.close();
    const warehouse = join(userData, "warehouse.db");
    // SQLite takes an empty file for a database without tables.
    writeFileSync(warehouse, "");
    const connections = [
        { id: "warehouse", engine: "sqlite", name: "Warehouse", file: warehouse },
        { id: "shop", engine: "sqlite", name: "Shop", file },
    ];
    writeFileSync(join(userData, "connections.json"), JSON.stringify(connections));
});
const messages = (): Promise<string[]> =>
    window.page.locator(".results > *").evaluateAll((entries) => entries.map((entry) => entry.textContent!.replace(/\s*\d+ ms.*/s, "")));
const cell = (text: string): Locator => window.page.getByRole("gridcell", { name: text, exact: true });

beforeEach(async () => {
    // Without a connection, the command asks for one. The menu finds it by its name.
    await window.page.keyboard.press("F5");
    // Letters typed before the menu is there would end up in the script.
    await window.page.getByRole("menuitemradio", { name: "SQLite Warehouse" }).waitFor();
    await window.page.keyboard.type("sh");
    // Enter takes the highlighted entry, so it must wait until the typed letters have moved the
    // highlight to Shop.
    await window.page.locator("[data-highlighted]", { hasText: "Shop" }).waitFor();
    await window.page.keyboard.press("Enter");
    // By then the focus is back in the script.
    await window.page.locator(".bar .connection", { hasText: "Shop" }).waitFor();
});

test("a script can be run with the keyboard alone, and its rows, counts and errors are in the right places, even after a reload", async () => {
    const { keyboard } = window.page;
    // Adding 0 keeps the price but still counts as a changed row, so the transaction has something
    // to lose. The last statement is misspelled on purpose.
    await keyboard.insertText("begin;\nupdate product set price = price + 0 where id = 1;\nselect * from product;\nselec 1;");
    await keyboard.press("F5");
    await cell("9007199254740993").waitFor();
    await expect.poll(messages).toEqual(["Line 1BEGIN done", "Line 21 row changed", "Line 32 rows", 'Line 4near "selec": syntax error']);
    await window.page.locator(".code-note", { hasText: 'near "selec": syntax error' }).waitFor();

    // The session, its transaction and its results belong to the back end, so they survive a reload.
    await window.page.reload();
    await cell("Cup").waitFor();
    await window.page.getByText("1 row not committed").waitFor();
    await window.page.getByRole("tab").getByLabel("Not committed").waitFor();
    // Closing the tab would end its session, so the open transaction must lead to a question
    // first.
    await keyboard.press("Control+W");
    await window.page.getByRole("alertdialog").getByText("Its transaction on Shop is open: 1 changed row.").waitFor();
    await window.page.getByRole("alertdialog").locator(":focus").waitFor();
    // Even after a click beside the question, no key reaches what is behind it.
    await window.page.mouse.click(5, 5);
    await keyboard.press("Control+T");
    await keyboard.press("Escape");
    await window.page.getByRole("button", { name: "Roll back" }).click();
    await expect.poll(() => window.page.getByRole("button", { name: "Commit" }).count()).toBe(0);
});

test("a long script that fails shows where it failed. After a click in its log, keys scroll there, and typing goes on in the script", async () => {
    const { keyboard } = window.page;
    // The 40 updates match no row and only fill the log until it has to scroll. The two statements
    // after the error are the ones reported as not run. If the script went on after the error, the
    // delete would empty the table for the other tests.
    await keyboard.insertText(`${"update product set id = id where id = 0;".repeat(40)}selec 1;delete from product;select 1;`);
    await keyboard.press("F5");
    const last = window.page.locator(".results > :last-child");
    await last.getByText("2 statements from here on did not run.").waitFor();
    // The end of the log must have scrolled into view by itself. The extra pixel allows for
    // rounding.
    await expect
        .poll(() => last.evaluate((line) => line.getBoundingClientRect().bottom <= line.parentElement!.getBoundingClientRect().bottom + 1))
        .toBe(true);
    await last.getByText("did not run").click();
    await keyboard.press("Home");
    await expect.poll(() => window.page.locator(".results").evaluate(({ scrollTop }) => scrollTop)).toBe(0);
    await keyboard.type("--a");
    // The cursor was at the end of the script, so the letters must arrive there although the click
    // was in the log.
    await expect.poll(window.scriptText).toContain("select 1;--a");
});

test("hundreds of results take no longer each than a few", async () => {
    const { page, context } = window;
    const devTools = await context.newCDPSession(page);
    // Measures the processor time of the window alone, whatever else the machine does.
    await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
    // TaskDuration adds up from the start of the measurement, so a single run is the difference
    // between two readings.
    const worked = async (): Promise<number> =>
        (await devTools.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration")!.value;
    const workOf = async (results: number): Promise<number> => {
        await page.keyboard.press("Control+A");
        await page.keyboard.insertText("select 1;".repeat(results));
        const before = await worked();
        await page.keyboard.press("F5");
        // The selector only matches if the last result is also the one with this number. Results
        // left from a shorter or longer run can't end the wait too early.
        await page.locator(`.results > section:nth-child(${results}):last-child .result-head h3`, { hasText: "1 row" }).waitFor();
        return (await worked()) - before;
    };
    // The first run also loads the modules that are imported on demand, so its time isn't used.
    await workOf(10);
    const few = await workOf(40);
    const many = await workOf(200);
    // Five times as many results should take about 5 times the work. If each result took longer
    // the more there are, it would be nearer to 25 times, so 8 tells the two apart with some room
    // for noise.
    expect(many).toBeLessThan(8 * few);
});

test("the rows get the focus, and keep it when a result is maximized and restored, or a value is closed", async () => {
    const { keyboard } = window.page;
    const grids = window.page.getByRole("grid");
    await keyboard.insertText("select 1;select name from product;");
    await keyboard.press("F5");
    await cell("Cup").click();
    await keyboard.press("F11");
    await expect.poll(() => grids.count()).toBe(1);
    await keyboard.press("F11");
    await expect.poll(() => grids.count()).toBe(2);
    // The clicked cell was in the second result, so that grid must still have the focus after both
    // changes of size.
    expect(await grids.last().evaluate((grid) => grid === document.activeElement)).toBe(true);
    await window.page.locator(".code-editor").click();
    await keyboard.press("F6");
    await expect.poll(() => grids.first().evaluate((grid) => grid === document.activeElement)).toBe(true);

    // Keys pressed in a value don't change the script.
    await cell("Cup").click();
    await keyboard.press("Alt+Enter");
    await window.page.locator(".value-viewer .view-line", { hasText: "Cup" }).click();
    // In the editor this deletes the current line. If the key reached the script, the check for
    // "product;" at the end would fail.
    await keyboard.press("Control+Shift+K");
    await keyboard.press("Escape");
    await expect.poll(() => grids.last().evaluate((grid) => grid === document.activeElement)).toBe(true);
    await expect.poll(() => window.page.locator(".script-host .view-line").textContent()).toContain("product;");
});

test("typing goes on in the script after a click on its buttons, and after running it again from its result", async () => {
    const { keyboard } = window.page;
    // This is the random number in the second row. The locator is looked up again at each use, so
    // a changed text shows that the second run has replaced the results.
    const number = window.page.getByRole("gridcell").last();
    await keyboard.insertText("select name, random() from product;");
    await window.page.getByRole("button", { name: "Run", exact: true }).click();
    await keyboard.type("--a");
    await cell("Cup").click();
    const first = await number.textContent();
    // The focus is in the results, which this run removes. The command moves it to the script
    // beforehand, so the "b" isn't lost.
    await keyboard.press("F5");
    await keyboard.type("b");
    await expect.poll(window.scriptText).toBe("select name, random() from product;--ab");
    // The tab only closes without a question once the second run has ended.
    await expect.poll(() => number.textContent()).not.toBe(first);
    await window.page.getByRole("button", { name: "Cancel", disabled: true }).waitFor();
});

test("a filtered result shows how many rows match", async () => {
    const { keyboard } = window.page;
    await keyboard.insertText("select * from product");
    await keyboard.press("F5");
    await cell("Cup").click({ button: "right" });
    await window.page.getByRole("menuitem", { name: "Only rows with this value" }).click();
    await window.page.getByRole("heading", { name: "1 of 2 rows" }).waitFor();
    await window.page.getByRole("button", { name: "Export all matching rows" }).waitFor();
    // In the rows, Ctrl+Z doesn't change the last field that the user has typed into.
    const search = window.page.getByPlaceholder("Find an object");
    await search.click();
    await keyboard.type("sh");
    await cell("Cup").click();
    await keyboard.press("Control+Z");
    expect(await search.inputValue()).toBe("sh");
    await search.clear();
    // There is no room for the menu below the title.
    await window.page.getByRole("columnheader", { name: "name" }).click({ button: "right" });
    await window.page.getByRole("menuitem", { name: "Hide" }).click();
    await expect.poll(() => window.page.getByRole("columnheader", { name: "name" }).count()).toBe(0);
});

test("the statement at the cursor runs alone, asks for its variables, and its rows can be saved to a file", async () => {
    const { keyboard } = window.page;
    // The cursor is now at the end, in the second statement. The first one would empty the table
    // if it ran.
    await keyboard.insertText("delete from product;\n\nselect name\nfrom product where id = 1;");
    // The statement that would run is marked in advance, on both of its lines.
    await expect.poll(() => window.page.locator(".meant-margin").count()).toBe(2);
    await keyboard.press("Control+Enter");
    // Moving the cursor afterwards changes nothing.
    await keyboard.press("Control+Home");
    await cell("Cup").waitFor();
    await window.page.getByRole("button", { name: "Export all rows" }).click();
    await window.page.getByRole("menuitem", { name: "CSV", exact: true }).click();
    const done = await window.page.getByText(/^1 row in /).innerText();
    // The message ends with the path of the exported file. The CSV has a header line, and its
    // lines end with CRLF.
    expect(await readFile(done.slice("1 row in ".length), "utf8")).toBe("name\r\nCup\r\n");
});

test("nothing runs while several parts of the script are selected", async () => {
    const { keyboard } = window.page;
    await keyboard.insertText("select 1;\nselect 2;");
    // The first Ctrl+D selects the word at the cursor, and the second adds its next occurrence.
    // That makes two selections when F5 is pressed.
    for (const key of ["Control+Home", "Control+D", "Control+D", "F5"]) {
        await keyboard.press(key);
    }
    await window.page.getByText("several parts of the script are selected").waitFor();
});

test("a script runs on the connection that was just chosen, even while the previous session is still ending", async () => {
    const { page } = window;
    // The recursion has no end, and max needs all of its rows, so this query runs until it is
    // cancelled.
    await page.keyboard.insertText("with recursive n(i) as (select 1 union all select i + 1 from n) select max(i) from n");
    await page.keyboard.press("F5");
    await page.locator(".running-seconds").waitFor();
    await page.keyboard.press("Control+A");
    // Returns the file name of the open database without its folder. rtrim removes letters and
    // dots from the end, so "/data/warehouse.db" becomes "/data/", and replacing that with nothing
    // leaves "warehouse.db". This shows which connection the script really ran on.
    await page.keyboard.insertText("select replace(file, rtrim(file, 'abcdefghijklmnopqrstuvwxyz.'), '') from pragma_database_list");
    await page.locator(".connection:visible").click();
    await page.getByRole("menuitemradio", { name: "SQLite Warehouse" }).click();
    await page.getByRole("button", { name: "Cancel the query and close" }).click();
    await page.locator(".running-seconds").waitFor({ state: "detached" });
    await page.keyboard.press("F5");
    await cell("warehouse.db").waitFor();
});

test("completion offers the connected database's tables, and their columns after an alias", async () => {
    const { keyboard } = window.page;
    const suggestion = (text: string): Locator => window.page.locator(".suggest-widget .monaco-list-row", { hasText: text });
    // A session is only opened by the first run, and completion needs one to know the tables.
    await keyboard.insertText("select 1;");
    await keyboard.press("F5");
    await cell("1").waitFor();
    // Completion doesn't wait for a slow database. Typing the last letter again asks again.
    const isOffered = async (text: string, lastLetter: string): Promise<void> => {
        // Reports what was there before the letter was typed again, so the new list has until the
        // next poll to appear.
        const ask = async (): Promise<boolean> => {
            const isThere = await suggestion(text).isVisible();
            if (!isThere) {
                await keyboard.press("Backspace");
                await keyboard.type(lastLetter);
            }
            return isThere;
        };
        await expect.poll(ask, { interval: 500 }).toBe(true);
    };
    await keyboard.type("\nselect * from prod");
    await isOffered("product", "d");
    await keyboard.press("Tab");
    await keyboard.type(" p where p.");
    await isOffered("price", ".");
    // Tab is often faster than the answer to the newest letters. The list still begins with another column.
    await keyboard.type("pr");
    await keyboard.press("Tab");
    await window.page.locator(".view-line", { hasText: "select * from product p where p.price" }).waitFor();
    // The editor has added the closing quote.
    await keyboard.type(' and "pr');
    // Closes the list that typing has opened, so that Ctrl+Space has to ask for it anew inside the
    // quotes.
    await keyboard.press("Escape");
    await keyboard.press("Control+Space");
    await suggestion("price").waitFor();
    await keyboard.press("Tab");
    await window.page.locator(".view-line", { hasText: 'where p.price and "price"' }).waitFor();
});

test("after its connection is edited, a script doesn't run in the old session", async () => {
    const { page } = window;
    // This succeeds at first, which shows that the old session may write. The same statement must
    // fail once the connection is read only.
    await page.keyboard.insertText("update product set id = id");
    await page.keyboard.press("F5");
    await page.getByText("2 rows changed").waitFor();
    await page.getByRole("treeitem", { name: /Shop/ }).click();
    await page.keyboard.press("F2");
    await page.getByLabel("Read only").check();
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await page.getByText("Shop saved.").waitFor();
    // Closes the tab with the settings, so the script is in front again.
    await page.keyboard.press("Control+W");
    await page.locator(".code-editor").click();
    await page.keyboard.press("F5");
    // The session still has the settings it was opened with. They no longer match the saved ones,
    // so the run has to ask before it replaces the session.
    await page.getByRole("alertdialog").getByText("The connection was changed").waitFor();
    await page.getByRole("button", { name: "Connect and run" }).click();
    await page.getByText("attempt to write a readonly database").first().waitFor();
});
