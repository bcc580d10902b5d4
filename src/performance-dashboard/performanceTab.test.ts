/*
 * Drives the app's window against a real PostgreSQL server. The test opens the performance page
 * from the tree, follows a statement to its plan, and checks that the readings stop while another
 * tab is active and resume afterwards. The window finds its connection in a file in its user data
 * folder, while the sql helper uses connections of its own, both to prepare the database and to
 * see when the page last asked something.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { Client } from "pg";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

// A server of its own, since other tests also run expensive statements.
const server = await databaseServer("postgresql", "performanceTab");
/**
 * The port is optional because there may be no server, in which case the test is skipped.
 */
const place = { host: "127.0.0.1", port: server?.port, user: "postgres" };
const window = windowForEachTest((userData) =>
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([{ ...place, id: "shop", engine: "pgsql", name: "Webshop", database: "performance_page", tls: "off" }]),
    ),
);

/**
 * Runs the texts in order over one new connection and returns the rows of all of them in a single
 * list.
 */
async function sql(database: string, ...texts: string[]): Promise<unknown[]> {
    const client = new Client({ ...place, database });
    await client.connect();
    const answers: unknown[] = [];
    for (const text of texts) {
        answers.push(...(await client.query(text)).rows);
    }
    await client.end();
    return answers;
}

test.runIf(server)(
    "a server's page opens from the tree, leads to a statement's plan, and doesn't query the server while another tab is active",
    async () => {
        // This needs its own call, since the next one connects to the database created here.
        await sql("postgres", "create database performance_page");
        await sql(
            "performance_page",
            "create extension pg_stat_statements",
            "create table shelf as select 5 as id",
            "select pg_sleep(1) from shelf where id = 5",
        );
        const { page } = window;
        const row = (label: string) => page.getByRole("treeitem").filter({ has: page.getByText(label, { exact: true }) });
        await row("Webshop").locator(".twist").click();
        await row("Performance").dblclick();
        await page.getByRole("img", { name: /^Sessions: now \d+/ }).waitFor();
        // The start of the page's latest query, as text that can be compared. The asking
        // connection is left out by its pid: its own query also contains "pg_stat_" and would be
        // the newest each time.
        const asked = async (): Promise<string> =>
            JSON.stringify(
                await sql(
                    "performance_page",
                    "select max(query_start)::text from pg_stat_activity where datname = 'performance_page' and query like '%pg_stat_%' and pid <> pg_backend_pid()",
                ),
            );
        const first = await asked();
        await expect.poll(asked).not.toBe(first);
        // The extension replaces constants by numbered parameters: the 1 in pg_sleep becomes $1
        // and the 5 becomes $2.
        const statement = page.getByRole("row").filter({ hasText: "from shelf where id = $2" });
        await statement.click();
        await page.getByRole("region", { name: "Selected statement" }).getByText("in performance_page").waitFor();
        // The click has put the focus on the table around the row, so Enter reaches its key
        // handler and opens the chosen statement.
        await page.keyboard.press("Enter");
        await page.getByRole("heading", { name: /of the expected cost/ }).waitFor();
        let last = "";
        // The page reads the server every five seconds. An earlier question may still be on its way at first.
        await expect
            .poll(async () => {
                // The pause is longer than the interval between readings, so an unchanged time
                // means that none took place.
                last = await asked();
                await page.waitForTimeout(6000);
                return (await asked()) === last;
            })
            .toBe(true);
        await page.getByRole("tab", { name: /^Performance/ }).click();
        await expect.poll(asked).not.toBe(last);
    },
);
