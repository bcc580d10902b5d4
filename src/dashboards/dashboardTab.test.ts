/*
 * Runs the dashboard in a real window against a small SQLite file, from adding tiles to restoring
 * one after a restart. The steps build on each other: the tiles added first are the ones expected
 * after the restart.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { test } from "vitest";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    // Two products, so the count in the tile is 2.
    database.exec("create table product(id integer primary key, name text); insert into product values (1, 'Lamp'), (2, 'Mug')");
    database.close();
    writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file }]));
});

test("tiles show the results of their queries, fail separately, and are still there after a restart", async () => {
    // Doesn't choose a connection. The button for adding stays disabled without one, so this
    // relies on new tiles starting with the only connection there is.
    const add = async (name: string, sql: string): Promise<void> => {
        await window.page.getByRole("button", { name: "Add a tile…" }).first().click();
        await window.page.getByRole("textbox", { name: "Name" }).fill(name);
        await window.page.getByRole("textbox", { name: "Query" }).fill(sql);
        await window.page.getByRole("button", { name: "Add the tile" }).click();
    };
    await window.page.getByRole("button", { name: "New tab" }).click();
    await window.page.getByRole("menuitem", { name: "Dashboard" }).click();
    await add("Products", "select count(*) as products from product");
    // There is no such table, so this tile fails while the other one keeps its result.
    await add("Sales", "select * from sale");
    const tile = (name: string) => window.page.getByRole("region", { name });
    // Without an exact match, any text containing a 2 would do.
    await tile("Products").getByText("2", { exact: true }).waitFor();
    await tile("Sales").getByText("no such table: sale").waitFor();
    await window.page.getByText("2 tiles, 1 failed").waitFor();
    // A tile's query only runs until there are enough rows.
    await add("Endless", "with recursive n(i) as (values (7) union all select i + 1 from n) select i from n");
    await tile("Endless").getByText("7", { exact: true }).waitFor();
    await window.page.getByRole("button", { name: "Endless: query, pace, size…" }).click();
    await window.page.getByRole("menuitem", { name: "Remove" }).click();
    // Returns rows like a query but would delete the products. The count of 2 after the restart
    // also shows that they are still there.
    await add("Emptied", "delete from product returning id");
    await tile("Emptied").getByText("attempt to write a readonly database").waitFor();
    await window.page.getByRole("button", { name: "Emptied: query, pace, size…" }).click();
    await window.page.getByRole("menuitem", { name: "Remove" }).click();

    // The app has to end completely, so that what appears afterwards comes from what was saved.
    await window.page.close();
    await window.app.end();
    await window.start();
    await window.open();
    // Readings aren't saved with the dashboard, so this one was read anew.
    await tile("Products").getByText("2", { exact: true }).waitFor();
    await window.page.getByRole("button", { name: "Sales: query, pace, size…" }).click();
    await window.page.getByRole("menuitem", { name: "Remove" }).click();
    await window.page.getByText("1 tile", { exact: true }).waitFor();
    // Waits for the tile itself, because the message about its removal also contains its name.
    await window.page.getByRole("button", { name: "Restore it" }).click();
    await tile("Sales").waitFor();
});
