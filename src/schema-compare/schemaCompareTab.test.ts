/*
 * Runs one comparison through the real window. Two SQLite files are made and listed as
 * connections, the live one is compared with the test one, two scripts run, and the live file is
 * then read directly. The steps share one page, so each depends on the ticks and results left by
 * those before it.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

/**
 * Both databases start with these tables and rows. Ben's fax is null, so dropping the column loses
 * a value in one row only, which is the count that the test waits for.
 */
const common = `create table customer (id integer primary key, name text not null, fax text);
    create table product (id integer primary key, name text, price numeric);
    create table stock (product integer references product, pieces integer);
    insert into customer values (1, 'Ada', '030 1'), (2, 'Ben', null);`;

const window = windowForEachTest((userData) => {
    // Three shared objects differ: customer has fax only in live, invoice has another total and no
    // level there, and open_invoices selects other columns. Live alone has order_old, test alone
    // has reminder, and product and stock are equal.
    const connections = Object.entries({
        live: `${common} create table invoice (id integer primary key, customer integer references customer, total numeric(10,2));
            create view open_invoices as select * from invoice; create table order_old (id integer); insert into order_old values (1);`,
        test: `${common} create table invoice (id integer primary key, customer integer references customer, total numeric(12,2), level integer);
            create view open_invoices as select id, total from invoice where total > 0;
            create table reminder (id integer primary key, invoice integer references invoice, sent date);
            create index of_invoice on reminder (invoice); alter table customer drop column fax;`,
    }).map(([name, texts]) => {
        const file = join(userData, `${name}.db`);
        const database = new DatabaseSync(file);
        database.exec(texts);
        database.close();
        return { id: name, engine: "sqlite", name: `Shop ${name}`, file };
    });
    writeFileSync(join(userData, "connections.json"), JSON.stringify(connections));
});

test("the ticked objects of one structure become like the other one's", async () => {
    const { page, userData } = window;
    await page.getByRole("treeitem").filter({ hasText: "Shop live" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Compare its structure" }).click();
    await page.getByRole("button", { name: "Choose a connection" }).click();
    await page.getByRole("menuitemradio", { name: "Shop test" }).click();

    const list = page.getByRole("grid", { name: "Compared objects" });
    await list.getByText("Different, 3").waitFor();
    // Changes that lose data aren't ticked automatically.
    await page.getByText("Script for 3 objects").waitFor();
    // Customer is ticked at first because it differs, and is unticked once the plan reports the
    // loss, so the state is polled. Invoice, open_invoices and reminder remain.
    await expect.poll(() => list.getByLabel("Make customer alike").isChecked()).toBe(false);
    expect(await list.getByLabel("Make order_old alike").isChecked()).toBe(false);
    await list.getByLabel("Make customer alike").check();
    await page.getByText("Loses data: customer: fax has values in 1 row.").waitFor();
    await list.getByLabel("Make reminder alike").uncheck();
    await page.getByText("Script for 3 objects").waitFor();
    await page.getByRole("button", { name: "Run on Shop live…" }).click();
    await page.getByRole("button", { name: /^Run \d+ statements$/ }).click();
    // The run compares again by itself. Reminder was unticked by hand and stays so, and order_old
    // would be a deletion, so no tick is left.
    await page.getByText("Nothing is ticked").waitFor();
    await list.getByLabel("Make reminder alike").check();
    await page.getByText("Script for 1 object").waitFor();
    await page.getByRole("button", { name: "Run on Shop live…" }).click();
    await page.getByRole("button", { name: /^Run \d+ statements?$/ }).click();
    await list.getByText("Equal, 6").waitFor();
    // The equal group is collapsed from the start, so the rows on show are the unequal ones.
    await expect.poll(() => list.locator("[aria-selected]").allTextContents()).toEqual(["−order_oldtable"]);

    const database = new DatabaseSync(join(userData, "live.db"), { returnArrays: true });
    // Rows come back as arrays, so a fax column that was still there would show up as a third
    // value.
    expect(database.prepare("select * from customer").all()).toEqual([
        [1, "Ada"],
        [2, "Ben"],
    ]);
    database.close();

    // Only the comparison's editors are gone.
    await page.keyboard.press("Control+W");
    await page.keyboard.press("Control+T");
    await page.locator(".code-editor :focus").waitFor({ state: "attached" });
    await page.keyboard.type("select * fro");
    await page.locator(".suggest-widget .monaco-list-row", { hasText: "FROM" }).waitFor();
});
