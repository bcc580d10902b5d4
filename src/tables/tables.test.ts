/*
 * Tests table tabs from end to end, in a real window with an SQLite file behind it. The tests act
 * through the keyboard and the mouse, and use `sql` on the same file both to play another user and
 * to check what was really stored. Each test starts with a new window and a newly filled database,
 * so row numbers and ids can be written out. Key presses don't wait for their effects, so the
 * steps in between wait for visible text or poll until the expected state is reached.
 */
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

/**
 * The database that `sql` opens. It is set anew for each window, and a test may point it to
 * another file to look into that one.
 */
let file = "";
const window = windowForEachTest((userData) => {
    file = join(userData, "shop.db");
    // Order i belongs to customer 1 + i % 2 and has the total i / 2. Order 1 is therefore one of
    // Ärne's (customer 2) with 0.5, order 2 one of Nordlicht's (customer 1) with 1, and each
    // customer has 500 orders. The table log has no key on purpose: its rows can't be changed in
    // the grid.
    sql(`create table customer(id integer primary key, name text not null);
        create table orders(id integer primary key, customer integer references customer, total real, note text);
        create table log(line text);
        insert into log values('started');
        insert into customer values(1, 'Nordlicht'), (2, 'Ärne');
        insert into orders with recursive n(i) as (select 1 union all select i + 1 from n where i < 1000)
            select i, 1 + i % 2, i / 2.0, null from n;`);
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file }]));
});

/** Runs statements, or returns the rows of a query. */
function sql(text: string): unknown[] {
    // The window may be writing at the same time.
    const database = new DatabaseSync(file, { timeout: 30_000 });
    // Only text that begins with a lowercase "select" returns rows. Everything else is executed,
    // may hold several statements, and gives an empty array.
    const rows = text.startsWith("select") ? database.prepare(text).all() : (database.exec(text), []);
    database.close();
    return rows.map((row) => ({ ...(row as object) }));
}

/**
 * Takes indexes from 0. The ARIA indexes start at 1 and the header counts as a row, so cell(0, 0)
 * has row index 2 and column index 1. Hidden lines are left out, since they could carry the same
 * index as a visible one.
 */
const cell = (row: number, column: number): Locator =>
    window.page.locator(`.grid-line:not([hidden])[aria-rowindex="${row + 2}"] [aria-colindex="${column + 1}"]`);
const press = async (...keys: string[]): Promise<void> => {
    for (const key of keys) {
        await window.page.keyboard.press(key);
    }
};
/**
 * Matches a part of the text, regardless of case, so "of 1,000" is enough to find a longer status.
 */
const status = (text: string): Promise<void> => window.page.locator(".script-status").getByText(text).waitFor();

/**
 * Expects the connection to be called Shop still. It returns once the first cell is visible, so it
 * can't be used for a table without rows.
 */
async function openTable(name: string): Promise<void> {
    const { page } = window;
    await page.getByRole("treeitem", { name: "Shop" }).click();
    await press("ArrowRight");
    await page.getByRole("treeitem", { name: "Tables" }).click();
    await press("ArrowRight");
    await page.getByRole("treeitem", { name, exact: true }).dblclick();
    await cell(0, 0).waitFor();
}

test("changes are saved once, including an open cell, and survive a reload; changes by others are never overwritten", async () => {
    const { page } = window;
    await openTable("orders");
    await cell(0, 3).click();
    await page.keyboard.type("paid");
    // The text is still in the open cell, so the first key press has to take it over before
    // saving. The second one may come while that save is running and must not save anything again.
    await press("Control+S", "Control+S");
    await page.getByText("1 row saved.").waitFor();
    expect(sql("select id from orders where note = 'paid'")).toEqual([{ id: 1 }]);
    await expect.poll(() => page.locator(".statements li").count()).toBe(0);

    await cell(1, 2).click();
    await page.keyboard.type("7.25");
    // Enter completes the total of order 2. Insert then adds a row, and Ctrl+Right moves to its
    // last column, which is why the INSERT below names only the note.
    await press("Enter", "Insert", "Control+ArrowRight");
    await page.keyboard.type("new");
    await press("Enter");
    await page.locator(".statements").getByText("UPDATE orders SET total = 7.25 WHERE id = 2;").waitFor();
    // Nothing has been saved yet, so the statements can only come back from what was stored
    // outside the page's memory.
    await page.reload();
    await page.locator(".statements").getByText("INSERT INTO orders (note) VALUES ('new') RETURNING id;").waitFor();

    // The window still takes 1.0 for the old total of order 2, so its update must run into a
    // conflict.
    sql("update orders set total = 99 where id = 2");
    await page.getByRole("button", { name: "Save" }).click();
    await page.getByText('Somebody else has changed this row: total is now "99.0".').waitFor();
    // The new row has no conflict itself, but it isn't stored either: a save takes effect
    // completely or not at all.
    expect(sql("select id from orders where note = 'new'")).toEqual([]);
    await page.getByRole("button", { name: "Keep mine" }).click();
    await page.getByRole("button", { name: "Save" }).click();
    await page.getByText("2 rows saved.").waitFor();
    // The new row gets 1001, the next id after the 1,000 orders. Its total is null because only
    // the note was typed.
    expect(sql("select id, total from orders where id = 2 or note = 'new'")).toEqual([
        { id: 2, total: 7.25 },
        { id: 1001, total: null },
    ]);

    // The message about one save doesn't block the next one.
    await cell(3, 3).click();
    await page.getByRole("button", { name: "Refresh the rows" }).click();
    await page.keyboard.type("next");
    await press("Enter");
    // Playwright waits until nothing covers the button. The short limit makes the test fail if the
    // previous message stays in the way.
    await page.getByRole("button", { name: "Save" }).click({ timeout: 3000 });
    await page.getByText("1 row saved.").waitFor();

    // What is typed during a save goes in full into its own row.
    await cell(4, 3).click();
    await press("Insert");
    await page.keyboard.type("first");
    // The second Insert follows Ctrl+S immediately, so its row is added while the first one may
    // still be on its way to the database.
    await press("Enter", "Control+S", "Insert");
    await page.keyboard.type("second");
    await press("Enter");
    await page.locator(".statements").getByText("INSERT INTO orders (note) VALUES ('second') RETURNING id;").waitFor();
    await press("Control+S");
    await expect
        .poll(() => sql("select note from orders where note in ('first', 'second')"))
        .toEqual([{ note: "first" }, { note: "second" }]);
    await expect.poll(() => page.locator(".statements li").count()).toBe(0);

    // The database numbers new rows, so the first editable column becomes active.
    await press("Control+Home");
    await cell(0, 0).click();
    await press("Insert");
    await page.keyboard.type("2");
    await press("Enter");
    await page.locator(".statements").getByText("INSERT INTO orders (customer) VALUES (2) RETURNING id;").waitFor();

    // When a column is gone, its unsaved values are too, but not the others.
    await press("Control+Home");
    await cell(0, 3).click();
    await page.keyboard.type("typed");
    await press("Enter");
    await page.locator(".statements").getByText("SET note = 'typed'").waitFor();
    sql("alter table orders rename column note to remark");
    await press("F5");
    await page.getByText("orders no longer has note. 1 unsaved value had to be discarded.").waitFor();
    // The insert for customer 2 from above is left. The update is gone, since the note was the
    // only column it set.
    await expect.poll(() => page.locator(".statements li").allTextContents()).toEqual([expect.stringContaining("INSERT")]);
});

test("a closed table leaves nothing in memory", async () => {
    const { page } = window;
    await openTable("orders");
    const devTools = await page.context().newCDPSession(page);
    await devTools.send("Performance.enable");
    const nodes: number[] = [];
    // The first two rounds may fill caches that stay for good, so the count after the second one
    // is the baseline. The four rounds after it must not add even one table's worth of nodes.
    for (let round = 0; round < 6; round++) {
        await page.getByRole("treeitem", { name: "orders", exact: true }).dblclick();
        await cell(0, 0).waitFor();
        await press("Control+W");
        await cell(0, 0).waitFor({ state: "detached" });
        // Collected twice, because a second pass can free what only became unreachable through the
        // first.
        await devTools.send("HeapProfiler.collectGarbage");
        await devTools.send("HeapProfiler.collectGarbage");
        nodes.push((await devTools.send("Performance.getMetrics")).metrics.find(({ name }) => name === "Nodes")!.value);
    }
    // A single open table has more than 300.
    expect(nodes.at(-1)! - nodes[1]!).toBeLessThan(300);
});

test("a new row that was saved before the window crashed is no longer unsaved after the reload", async () => {
    const { page, userData } = window;
    await openTable("orders");
    // Init scripts run before the page's own ones, but only from the next load on. That is why the
    // page is reloaded before anything is typed.
    await page.addInitScript(() => {
        const listen = WebSocket.prototype.addEventListener;
        WebSocket.prototype.addEventListener = function (this: WebSocket, ...given: Parameters<typeof listen>) {
            // Added ahead of each listener of the page, so stopping the event here keeps it from
            // all that follow. Until `isDeaf` is set, the left side is false and messages pass
            // through.
            listen.call(this, "message", (event) => "isDeaf" in window && event.stopImmediatePropagation());
            listen.apply(this, given);
        };
    });
    await page.reload();
    await cell(0, 3).click();
    await press("Insert");
    await page.keyboard.type("once");
    await press("Enter");
    await page.locator(".statements").getByText("VALUES ('once')").waitFor();
    // From now on the server still receives requests and carries them out, but its answers don't
    // reach the page. The flag belongs to this page load and is gone after the next reload.
    await page.evaluate(() => Object.assign(window, { isDeaf: true }));
    await press("Control+S");
    // Only the database can tell that the save went through, because the page doesn't learn of it.
    await expect.poll(() => sql("select id from orders where note = 'once'"), { timeout: 20_000 }).toEqual([{ id: 1001 }]);
    await page.reload();
    await page.getByText("1 row of orders had already been saved.").waitFor();
    await cell(0, 0).waitFor();
    expect(await page.locator(".statements li").count()).toBe(0);
    await cell(0, 3).click();
    await page.keyboard.type("next");
    // Another save must be possible now, so the lost answer may not leave the table locked.
    await press("Control+S");
    await page.getByText("1 row saved.").waitFor();
    // A single row with "once" shows that the insert wasn't repeated after the reload.
    expect(sql("select id, note from orders where note is not null")).toEqual([
        { id: 1, note: "next" },
        { id: 1001, note: "once" },
    ]);
    // The stored record of a save is deleted once the window knows its outcome.
    await expect.poll(() => readdirSync(join(userData, "saves"))).toEqual([]);
});

test("a long value stays complete when changes by others are accepted, and nothing started during a save stops it", async () => {
    const { page } = window;
    // Long enough that the grid loads only its beginning at first.
    const long = "x".repeat(2000);
    sql(`update orders set note = '${long}' where id < 3`);
    await openTable("orders");
    await cell(0, 2).click();
    await page.keyboard.type("7");
    await press("Enter");
    await page.keyboard.type("8");
    await press("Enter");
    // Both rows now differ from what the window has read, so each of the two typed totals meets a
    // conflict.
    sql("update orders set total = null where id < 3");
    await press("Control+S");
    // Two conflicts are shown, hence `first`. Order 1 takes the null, which leaves one conflict
    // and thus one "Keep mine" button, for the 8 of order 2.
    await page.getByRole("button", { name: "Take theirs" }).first().click();
    await page.getByRole("button", { name: "Keep mine" }).click();
    await cell(0, 3).click();
    await press("F2");
    await page.locator(".grid-editor").waitFor();
    // Goes to the end of the text in the editor. The "!" ends up after all 2,000 characters only
    // if the editor holds the complete value.
    await press("Control+End");
    await page.keyboard.type("!");
    await press("Enter");
    // The first key press starts loading the long value.
    await cell(1, 3).click();
    await page.keyboard.type("paid");
    await page.locator(".grid-editor").waitFor();
    await press("Enter");

    // Makes saving slow enough to act in the meantime. For each updated row, SQLite goes through
    // about 10 × 1,000 × 1,000 combinations of orders, and since ids are positive, none of them
    // matches.
    sql(`create trigger slowly before update on orders
        begin select count(*) from orders a, orders b, orders c where c.id < 11 and a.id + b.id + c.id < 0; end`);
    await press("Control+S");
    await page.getByText("Saving 2 rows").waitFor();
    // Enter has moved the active cell down to order 3, so Ctrl+Delete marks that row while the
    // save is running. It isn't among the 2 rows saved, but waits for the next save.
    await press("F5", "Control+Delete");
    await page.getByText("2 rows saved.").waitFor();
    expect(sql("select total, note from orders where id < 3")).toEqual([
        { total: null, note: `${long}!` },
        { total: 8, note: "paid" },
    ]);

    // Closing the tab during the save waits for it, and then has nothing to ask.
    await cell(3, 3).click();
    await page.keyboard.type("last");
    await press("Enter");
    await page.locator(".statements").getByText("DELETE FROM orders WHERE id = 3;").waitFor();
    // Ctrl+W comes while the slow trigger still holds up the update. If closing didn't wait, a
    // question about unsaved rows would keep the page open.
    await press("Control+S", "Control+W");
    await page.locator(".table-page").waitFor({ state: "detached" });
    expect(sql("select id, note from orders where id in (3, 4)")).toEqual([{ id: 4, note: "last" }]);
});

test("changes stay with their database when the connection leads to another one", async () => {
    const { page, userData } = window;
    const first = file;
    const other = join(userData, "other.db");
    // Copied before anything is typed, so both files hold the same orders and only the notes tell
    // them apart.
    copyFileSync(first, other);
    // Leads the connection to another file. It also gets a new name each time, so that the message
    // belongs to this save and the next call can find it in the tree. F5 at the end makes the open
    // tab read from the new file.
    const leadTo = async (path: string, from: string, name: string): Promise<void> => {
        await page.getByRole("treeitem", { name: from }).click();
        await press("F2");
        await page.getByLabel("File", { exact: true }).fill(path);
        await page.getByLabel("Name", { exact: true }).fill(name);
        await press("Control+S");
        await page.getByText(`${name} saved.`).waitFor();
        await page.getByRole("tab", { name: "orders" }).click();
        await cell(0, 3).click();
        await press("F5");
    };
    await openTable("orders");
    await cell(0, 3).click();
    await page.keyboard.type("here");
    await press("Enter");
    await page.locator(".statements").getByText("UPDATE orders SET note = 'here' WHERE id = 1;").waitFor();

    await leadTo(other, "Shop", "Second");
    await page.getByText("1 change to orders was made in the previous one").waitFor();
    // The change to the first file must not be offered here, although the same order exists in
    // this one.
    await expect.poll(() => page.locator(".statements li").count()).toBe(0);
    await cell(1, 3).click();
    await page.keyboard.type("there");
    await press("Enter", "Control+S");
    await page.getByText("1 row saved.").waitFor();

    await leadTo(first, "Second", "First");
    // Back at the first file, its change returns without being typed again.
    await page.locator(".statements").getByText("UPDATE orders SET note = 'here' WHERE id = 1;").waitFor();
    await press("Control+S");
    await expect.poll(() => sql("select id, note from orders where note is not null")).toEqual([{ id: 1, note: "here" }]);
    // `sql` now reads the copy, where only the note typed there may have arrived.
    file = other;
    expect(sql("select id, note from orders where note is not null")).toEqual([{ id: 2, note: "there" }]);
});

test("the user can go from a value to its row, from there to the rows that refer to it, and back", async () => {
    const { page } = window;
    await openTable("orders");
    // Customer 2's name is shown next to the id, once it has been loaded.
    await cell(0, 1).getByText("Ärne").waitFor();
    await cell(0, 1).click();
    await press("F12");
    await expect.poll(() => cell(0, 1).textContent()).toBe("Ärne");
    await page.getByRole("button", { name: "orders 500" }).click();
    // Ärne has the odd orders, so the second row is order 3. In the unfiltered table it is order
    // 2, which the check after going back relies on.
    await expect.poll(() => cell(1, 0).textContent()).toBe("3");
    await expect.poll(() => page.locator(".crumbs").innerText()).toMatch(/orders\s+1\s+customer\s+2 Ärne\s+orders/);
    await press("Alt+ArrowLeft", "Alt+ArrowLeft");
    await expect.poll(() => cell(1, 0).textContent()).toBe("2");
    // The cell from which the journey began is active again. Its text is the id followed by the
    // customer's name.
    await expect.poll(() => page.locator(".grid-cell.active").textContent()).toBe("2Ärne");
    await press("Alt+ArrowRight");
    await expect.poll(() => cell(0, 1).textContent()).toBe("Ärne");
    await press("Alt+ArrowLeft");

    // Another row can be chosen by its name.
    await expect.poll(() => page.locator(".grid:focus .grid-cell.active").textContent()).toBe("2Ärne");
    await press("Shift+F12");
    await page.getByLabel("Find a row of customer").fill("nord");
    await page.getByRole("option", { name: "Nordlicht 1" }).waitFor();
    await press("Enter");
    await page.locator(".statements").getByText("UPDATE orders SET customer = 1 WHERE id = 1;").waitFor();
});

test("rows are read as the user scrolls, sorted and filtered by the server, and only on request if the table was opened that way", async () => {
    const { page } = window;
    await openTable("orders");
    await status("The first 200 rows");
    await page.getByRole("button", { name: "Count all" }).click();
    await status("of 1,000");
    await page.getByRole("columnheader", { name: "total" }).dblclick();
    await page.getByRole("columnheader", { name: "total" }).dblclick();
    // The second double-click turns the order around. Order 1000 has the highest total, 500, and
    // wasn't among the 200 rows loaded before, so the server must have sorted.
    await expect.poll(() => cell(0, 0).textContent()).toBe("1000");
    await press("Control+End");
    // The count includes the header: 200 rows make 201, and anything above means that another page
    // has arrived.
    await expect.poll(async () => Number(await page.locator(".grid").getAttribute("aria-rowcount"))).toBeGreaterThan(201);
    await page.getByLabel("Filter total").fill("< 2");
    await press("Enter");
    // The totals 0.5, 1 and 1.5 are below 2.
    await status("3 rows");

    await press("Control+Shift+F");
    // The condition applies together with the filter and leaves orders 1 and 3. It ends in an SQL
    // comment, which must not swallow what follows it in the query.
    await page.keyboard.type("id % 2 = 1 -- odd");
    await press("Enter");
    await status("2 rows");
    await page.getByRole("button", { name: "Export all matching rows" }).click();
    await page.getByRole("menuitem", { name: "CSV", exact: true }).click();
    const done = await page.getByText(/^2 rows in /).innerText();
    // The export keeps the descending order, so order 3 comes first. The notes are null and become
    // empty fields.
    expect(readFileSync(done.slice("2 rows in ".length), "utf8")).toBe("id,customer,total,note\r\n3,2,1.5,\r\n1,2,0.5,\r\n");

    // The user can declare relations that the database doesn't. In the meantime, the table has gained a column.
    sql("alter table orders add column helper int; alter table orders add column twice int as (id * 2); update orders set helper = 1");
    await press("F5");
    await page.getByRole("columnheader", { name: "twice" }).waitFor();
    await page.getByRole("button", { name: "Export all matching rows" }).click();
    await page.getByRole("menuitem", { name: "SQL statements…" }).click();
    await page.getByRole("button", { name: "Export", exact: true }).click();
    const statements = await page.getByText(/^2 rows in .*sql$/).innerText();
    // A database refuses values for the columns that it computes.
    expect(readFileSync(statements.slice("2 rows in ".length), "utf8")).toContain("VALUES\n(3, 2, 1.5, NULL, 1),\n");
    await page.getByRole("columnheader", { name: "helper" }).click();
    await page.getByRole("button", { name: "More", exact: true }).click();
    await page.getByRole("menuitem", { name: "Declare a relation…" }).click();
    await page.getByLabel("Table it refers to").fill("customer");
    await page.getByLabel("Column there").fill("id");
    await press("Enter");
    // Column 4 is helper, which is 1 in every row and so leads to Nordlicht by the relation just
    // declared.
    await cell(0, 4).getByText("Nordlicht").waitFor();
    await page.getByRole("treeitem", { name: "customer", exact: true }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Filter its rows before showing them" }).click();
    await page.getByText("No rows have been read yet.").waitFor();
    await page.locator('[aria-label="Filter id"]:focus').waitFor();
    // SQLite itself ignores case only for ASCII letters, so finding Ärne with a small "ä" takes
    // more than its plain LIKE.
    await page.getByLabel("Filter name").fill("är");
    await press("Enter");
    await status("1 row");

    await page.getByRole("button", { name: "Show all rows" }).click();
    await page.getByRole("gridcell", { name: "Nordlicht" }).waitFor();

    // In a table that can't be changed, typing shows the reason.
    await page.getByRole("treeitem", { name: "log", exact: true }).dblclick();
    await page.getByRole("gridcell", { name: "started" }).click();
    await press("x");
    await page.getByText("Nothing can be changed here. This table has neither a primary key").waitFor();
});
