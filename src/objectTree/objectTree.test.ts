/*
 * Tests the object tree in a real window, against an SQLite file and, where they are available,
 * PostgreSQL and MariaDB servers. Before a test the connections are written to its user data
 * folder, and the helpers row, rows and open then find and unfold rows by their visible labels.
 * Tests prepare databases through clients of their own, so the app has to discover those changes
 * itself. Server tests share their servers, which is why most drop what an earlier run may have
 * left.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { Client } from "pg";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

// Separate servers, since objects of other tests would appear between the rows that this test looks for.
const [postgresql, other, mariadb] = await Promise.all([
    databaseServer("postgresql", "objectTree"),
    databaseServer("postgresql", "objectTreeLater"),
    databaseServer("mariadb", "objectTree"),
]);
/**
 * A server that isn't available gets no connection, so the tree only has rows that can work. Shop
 * needs no server and is always there.
 */
const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const database = new DatabaseSync(file);
    // One table and one view are enough to make both groups appear, since empty groups are left
    // out.
    database.exec("create table product(id integer primary key, name text); create view dear as select * from product where id > 5");
    database.close();
    const server = { host: "127.0.0.1", tls: "off" };
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([
            { id: "shop", engine: "sqlite", name: "Shop", file },
            ...(postgresql ? [{ ...server, id: "ledger", engine: "pgsql", name: "Ledger", port: postgresql.port, user: "postgres" }] : []),
            ...(mariadb ? [{ ...server, id: "stock", engine: "mysql", name: "Stock", port: mariadb.port, user: "root" }] : []),
        ]),
    );
});
/**
 * The match is exact, so "later" doesn't also find "later_table". If the same label is on several
 * rows, a click through this locator fails.
 */
const row = (label: string): Locator => window.page.getByRole("treeitem").filter({ has: window.page.getByText(label, { exact: true }) });
/**
 * Takes only spans directly below a row, and returns what is there at once, without waiting. Tests
 * first wait for a row that shows the tree is ready.
 */
const rows = (): Promise<string[]> => window.page.getByRole("treeitem").locator("> span").allTextContents();
/**
 * Goes from the outside in, one after the other, because a row only exists once its parent is
 * open. The click waits for the row to appear.
 */
async function open(...labels: string[]): Promise<void> {
    for (const label of labels) {
        await row(label).locator(".twist").click();
    }
}

// Reloading the page stands for the restart.
test("the tree shows a database's objects, and looks the same after a restart", async () => {
    await open("Shop", "Tables", "product");
    await row("name").waitFor();
    expect(await rows()).toEqual(expect.arrayContaining(["Tables", "product", "id", "name", "Views", "System objects"]));
    await open("System objects");
    await row("sqlite_schema").waitFor();

    await window.page.reload();
    // Nothing is opened again after the reload, so this row can only appear if the tree has
    // remembered what was open.
    await row("name").waitFor();
    // System objects are only read when their group is opened.
    expect(await rows()).not.toContain("sqlite_schema");

    // In the tree, F5 doesn't run the script in front.
    const database = new DatabaseSync(join(window.userData, "shop.db"));
    // Written through a separate connection, so the app learns of the table only by reading the
    // database again.
    database.exec("create table later (id integer)");
    database.close();
    // The click moves the focus into the tree, which decides what F5 does.
    await row("name").click();
    await window.page.keyboard.press("F5");
    await row("later").waitFor();
});

// System objects are below the database postgres in one case and directly below the connection in
// the other, hence the different ways. Without its server a case returns early and passes.
test.each([
    { name: "Ledger", isThere: postgresql, way: ["postgres", "System objects"], object: "pg_catalog.pg_stat_activity", users: 1 },
    { name: "Stock", isThere: mariadb, way: ["System objects"], object: "information_schema.TABLES", users: 2 },
])("a server's databases, users and system objects are listed below $name", async ({ name, isThere, way, object, users }) => {
    if (!isThere) {
        return;
    }
    await open(name, "Users");
    // The users arrive after the folder has opened, so the count is polled. It is a minimum,
    // because other tests may add roles to the same server. The folder has an icon of its own and
    // isn't counted.
    await expect.poll(() => window.page.locator(".tree .lucide-user").count()).toBeGreaterThanOrEqual(users);
    await open("Users", ...way);
    await window.page.getByRole("searchbox", { name: "Find an object" }).fill(object);
    await row(object).waitFor();
    // Enter goes to the match, not to the connection above it.
    await window.page.getByRole("treeitem", { selected: true }).getByText(object, { exact: true }).waitFor();
});

test.runIf(postgresql)("an index shows its size when the group of indexes is opened", async () => {
    const client = new Client({ host: "127.0.0.1", port: postgresql!.port, user: "postgres", database: "postgres" });
    await client.connect();
    await client.query("drop table if exists sized; create table sized (id int, code text); create index by_code on sized (code)");
    await client.end();
    await open("Ledger", "postgres", "Tables", "sized", "Indexes");
    // The note joins the indexed column with the size, which is only there after the states have
    // been read.
    await row("by_code").filter({ hasText: "code, 8.0 KB" }).waitFor();
});

test.runIf(postgresql)("a function opens with its current text, even if someone has changed it since the database was read", async () => {
    const client = new Client({ host: "127.0.0.1", port: postgresql!.port, user: "postgres", database: "postgres" });
    await client.connect();
    // Each call replaces the function, so the number in its text tells which version is shown.
    const write = (price: number) => client.query(`create or replace function priced() returns int language sql as 'select ${price}'`);
    await write(11);
    await open("Ledger", "postgres", "Functions");
    await row("priced").waitFor();
    // Changes the function after the tree has read it. A tab with the text known from that reading
    // would show 11.
    await write(12);
    await client.end();
    await row("priced").dblclick();
    // The dot accepts whatever character the editor renders for the space.
    await window.page.locator(".view-lines", { hasText: /select.12/ }).waitFor();
});

test.runIf(postgresql)("the script with a role's rights is complete, however long its statements are", async () => {
    const client = new Client({ host: "127.0.0.1", port: postgresql!.port, user: "postgres", database: "postgres" });
    await client.connect();
    const columns = Array.from({ length: 60 }, (_, at) => `column_${at}`);
    // The separator supplies the type for all columns but the last, which gets it from the end of
    // the string: "column_0 int, column_1 int" and so on to column_59.
    await client.query(`create role wide_reader; create table wide (${columns.join(" int, ")} int)`);
    await client.query(`grant select (${columns.join()}) on wide to wide_reader`);
    await client.end();
    await open("Ledger", "Users");
    await row("wide_reader").click({ button: "right" });
    await window.page.getByRole("menuitem", { name: "Write a script with its rights" }).click();
    // Finding the last column and the end of the statement in the same match shows that nothing
    // was cut off.
    await window.page.locator(".view-lines", { hasText: /column_59.*TO.wide_reader;/ }).waitFor();
});

test.runIf(postgresql)("after a connection has been edited to lead to another server, nothing from the previous one is shown", async () => {
    // The two servers get the same things under different prefixes, so a label alone tells which
    // server a row comes from. The test runs if the first server is there and expects the second
    // one too.
    for (const [server, name] of [
        [postgresql, "former"],
        [other, "later"],
    ] as const) {
        const client = new Client({ host: "127.0.0.1", port: server!.port, user: "postgres", database: "postgres" });
        await client.connect();
        // Dropping and creating a database are separate queries, because PostgreSQL runs several
        // statements in one string as a transaction, where neither is allowed.
        await client.query(`drop database if exists ${name}`);
        await client.query(`create database ${name}`);
        await client.query(`drop table if exists ${name}_table; create table ${name}_table (id int)`);
        await client.query(`drop role if exists ${name}_user; create role ${name}_user`);
        await client.end();
    }
    // Edits the connection in place, so it keeps its ID and with it the IDs of its nodes.
    const leadTo = async (port: number): Promise<void> => {
        await row("Ledger").click();
        await window.page.keyboard.press("F2");
        await window.page.getByRole("textbox", { name: "Server" }).fill(`127.0.0.1:${port}`);
        await window.page.getByRole("textbox", { name: "Database" }).fill("postgres");
        await window.page.getByRole("button", { name: "Save", exact: true }).click();
    };
    await open("Ledger", "postgres", "Tables");
    await row("former_table").waitFor();
    await open("Users");
    await row("former_user").waitFor();
    // A locator is evaluated anew at each use, so the same one can later show that the grid is
    // gone.
    const sessions = window.page.getByRole("grid", { name: /^Sessions/ });
    await row("Sessions").dblclick();
    await sessions.waitFor();

    await leadTo(other!.port);
    await row("later").waitFor();
    await row("later_table").waitFor();
    await open("Users");
    await row("later_user").waitFor();
    expect((await rows()).filter((label) => label.startsWith("former"))).toEqual([]);

    // No server listens on this port.
    await leadTo(1);
    // The connection's own database keeps its row even without a server, and that row carries the
    // failure.
    await row("postgres").locator(".failed").waitFor();
    expect((await rows()).filter((label) => label.startsWith("later"))).toEqual([]);
    await row("Sessions").dblclick();
    await window.page.getByRole("button", { name: "Try again" }).waitFor();
    // Counting doesn't wait, so it has to come after the button has appeared.
    expect(await sessions.count()).toBe(0);
});
