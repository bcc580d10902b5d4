/*
 * Drives the designer in a real window against a PostgreSQL server, and checks the outcome through
 * separate SQL connections. One long test makes a design, reloads the page, lets the server refuse
 * the change once and then succeeds, so each step builds on the state that the previous one left.
 * The waits for visible text keep the key presses in step with the page.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { Client } from "pg";
import { describe, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const postgresql = await databaseServer("postgresql");

/**
 * Each call opens its own connection, so its statements run as another session beside the app's
 * and their results are visible to it at once.
 */
async function sql(text: string): Promise<unknown[]> {
    const client = new Client({ host: "127.0.0.1", port: postgresql!.port, user: "postgres", database: "postgres" });
    await client.connect();
    const { rows } = await client.query(text);
    await client.end();
    return rows;
}

// Without a PostgreSQL server the whole group is skipped, which is why the code inside may use
// "postgresql!".
describe.runIf(postgresql)("the table designer", () => {
    const window = windowForEachTest((userData) => {
        const connection = {
            engine: "pgsql",
            host: "127.0.0.1",
            port: postgresql!.port,
            user: "postgres",
            database: "postgres",
            tls: "off",
        };
        writeFileSync(join(userData, "connections.json"), JSON.stringify([{ id: "shop", name: "Shop", ...connection }]));
    });
    const press = async (...keys: string[]): Promise<void> => {
        for (const key of keys) {
            await window.page.keyboard.press(key);
        }
    };
    const type = (text: string): Promise<void> => window.page.keyboard.type(text);
    const statement = (text: string): Promise<void> => window.page.locator(".statements").getByText(text).waitFor();

    test("a table can be changed with the keyboard alone: typed changes survive a restart and a refusal, and losing data needs confirmation", async () => {
        // Only row 1 has a fax, which gives the later warning its "1 row". The line break in the
        // comment of phone must come through the editing unchanged.
        await sql(`drop table if exists designed; create table designed(id int primary key, phone text, fax text);
            comment on column designed.phone is E'mobile\\r\\nor desk';
            insert into designed values(1, 'one', 'two'), (2, 'other', null)`);
        await window.page.getByRole("treeitem", { name: "Shop" }).click();
        await press("ArrowRight");
        await window.page.getByRole("treeitem", { name: "postgres", exact: true }).waitFor();
        await press("ArrowDown", "ArrowRight");
        await window.page.getByRole("treeitem", { name: "Tables" }).click();
        await press("ArrowRight");
        await window.page.getByRole("treeitem", { name: "designed" }).click({ button: "right" });
        await window.page.getByRole("menuitem", { name: "Design" }).click();
        await window.page.getByRole("grid", { name: "Columns of designed" }).waitFor();

        // Enter also moves down a row. ArrowUp therefore returns from fax to phone for its
        // comment, and the next Enter lands on fax, which Control+Delete then drops.
        await press("ArrowDown", "F2");
        await type("telephone");
        await press("Enter", "ArrowUp", "End", "F2", "Control+End");
        await type(", never both");
        await press("Enter", "Control+Delete", "Insert");
        await type("email");
        await press("Enter");
        await type("varch");
        await press("ArrowDown", "Enter");
        await statement("ADD COLUMN email");
        await window.page.getByText("Loses data: fax has values in 1 row.").waitFor();
        // Reloading clears the page's memory, so the dropped column can only reappear from the
        // stored design.
        await window.page.reload();
        await statement("DROP COLUMN fax");

        // A key that conflicts with another user's new values is refused, and the design is kept.
        await window.page.getByText("Keys 1").click();
        await window.page.getByRole("grid", { name: "Keys of designed" }).focus();
        await press("Insert");
        await type("unique key");
        await press("Enter");
        await type("telephone");
        await press("Enter");
        await statement("UNIQUE (telephone)");
        await press("Control+S");
        await window.page.getByRole("button", { name: "Drop fax, change the rest" }).waitFor();
        // The duplicate is made after the confirmation is shown, so only the server can notice it.
        // The column is still called phone there, because nothing has been applied yet.
        await sql("update designed set phone = 'one' where id = 2");
        await window.page.getByRole("button", { name: "Drop fax, change the rest" }).click();
        await window.page.getByText("Nothing was changed.").waitFor();
        // The old column name and the fax value show that no part of the refused change remained.
        expect(await sql("select * from designed where id = 1")).toEqual([{ id: 1, phone: "one", fax: "two" }]);

        await sql("update designed set phone = 'other' where id = 2");
        await press("Control+S");
        await window.page.getByRole("button", { name: "Drop fax, change the rest" }).click();
        await window.page.getByText("designed changed.").waitFor();
        expect(await sql("select * from designed where id = 1")).toEqual([{ id: 1, telephone: "one", email: null }]);
        // Renaming keeps a column's number, so telephone is still column 2.
        expect(await sql("select col_description('designed'::regclass, 2) as comment")).toEqual([
            { comment: "mobile\r\nor desk, never both" },
        ]);
        await expect.poll(() => window.page.locator(".statements").count()).toBe(0);
        await window.page.getByText("Columns 3").waitFor();
    });
});
