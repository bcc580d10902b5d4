/*
 * Follows a clone through the real window, from an incomplete copy left by an earlier run to a new
 * copy that is opened. The set-up writes the databases and the stored JSON files into the user
 * data folder. The test then compares what the window shows with what is on the disk.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    // The reference from orders to customer is what makes leaving out the customer rows a
    // conflict. Nothing refers to log, so its rows can be left out.
    database.exec(`create table customer (id integer primary key, name text);
        create table orders (id integer primary key, customer int references customer);
        create table log (text);
        insert into customer values (1, 'Ada'); insert into orders values (1, 1), (2, 1); insert into log values ('x')`);
    database.close();
    // A clone that was unfinished when Pelquin was killed.
    const half = join(userData, "half.db");
    writeFileSync(half, "");
    const run = {
        source: { connection: "shop" },
        copy: { name: half },
        status: "running",
        step: "rows",
        stepBegan: 0,
        isMade: true,
        started: 0,
        ms: 0,
        notes: [],
    };
    // No tab has the id "earlier", so the incomplete copy is reported in a toast, which carries
    // the button for its removal.
    writeFileSync(join(userData, "unfinishedClones.json"), JSON.stringify([{ id: "earlier", run }]));
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file }]));
});

test("an incomplete clone can be removed, and a database can be cloned without some of its rows, and opened", async () => {
    const { page, userData } = window;
    await page.getByText("half.db is incomplete: Pelquin was closed before it was finished.").waitFor();
    await page.getByRole("button", { name: "Remove half.db…" }).click();
    // Without `exact`, the name would also match the toast's button, which has the same text
    // followed by an ellipsis.
    await page.getByRole("button", { name: "Remove half.db", exact: true }).click();
    // The file disappears some time after the click, since the back end is asked to remove it,
    // hence the polling.
    await expect.poll(() => existsSync(join(userData, "half.db"))).toBe(false);

    await page.getByRole("treeitem").filter({ hasText: "Shop" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Clone it" }).click();
    const rows = (table: string) => page.getByRole("checkbox", { name: `Copy the rows of ${table}` });
    await rows("customer").uncheck();
    await page.getByText("orders refers to rows of customer, which stays empty.").waitFor();
    const start = page.getByRole("button", { name: "Clone to shop copy.db" });
    // The orphaned orders rows keep the button disabled until the customer rows are included
    // again.
    await expect.poll(() => start.isDisabled()).toBe(true);
    await rows("customer").check();
    await rows("log").uncheck();
    await start.click();
    await page.getByText("shop copy.db has been created. Its 3 tables equal the original.").waitFor();
    const copy = join(userData, "shop copy.db");
    expect(existsSync(copy)).toBe(true);
    const database = new DatabaseSync(copy, { readOnly: true });
    const counts =
        "select (select count(*) from customer) as customers, (select count(*) from orders) as orders, (select count(*) from log) as logs";
    // A count of 0 for log shows that the table itself was created, because the query would fail
    // without it.
    expect({ ...(database.prepare(counts).get() as object) }).toEqual({ customers: 1, orders: 2, logs: 0 });
    database.close();
    await page.getByRole("button", { name: "Open shop copy.db" }).click();
    // The copy appears in the tree because opening it saves a new connection for its file.
    await page.getByRole("treeitem").filter({ hasText: "shop copy.db" }).waitFor();
});
