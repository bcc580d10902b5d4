/*
 * Tries the sessions tab on a real PostgreSQL server. One client blocks another with an
 * uncommitted update; the test reads the summary, ends the blocker from the window and waits until
 * the list shows no more waiting. It then halts the server processes behind the window's sessions
 * to see the message about missing answers. Last, it checks that the list queries the server while
 * it is shown and stops while it is hidden.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Client } from "pg";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { onWindows } from "../../tools/systems.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

// A server of its own, since sessions of other tests also wait for each other.
const server = await databaseServer("postgresql", "sessionsTab");
/**
 * The window and the direct clients both use this, so the list shows the clients' sessions.
 * Without a server the port is undefined, but then the test is skipped.
 */
const place = { host: "127.0.0.1", port: server?.port, user: "postgres", database: "postgres" };

const window = windowForEachTest((userData) => {
    const connection = { ...place, id: "shop", engine: "pgsql", name: "Shop live", tls: "off" };
    writeFileSync(join(userData, "connections.json"), JSON.stringify([connection]));
});

/**
 * Connects past the window. The name becomes the `application_name`, by which the test finds the
 * row. Without an error listener, Node would throw the error of the ended session.
 */
async function connect(name: string): Promise<Client> {
    const client = new Client({ ...place, application_name: name });
    // One of the sessions is ended on purpose.
    client.on("error", () => {});
    await client.connect();
    return client;
}

test.runIf(server)("a blocking session is found and can be ended after a question; a hidden list doesn't query the server", async () => {
    const { page } = window;
    // Comes before the tab is opened, so that the timers of its list run on the clock the test can
    // move.
    await page.clock.install();
    const [head, other] = [await connect("Warehouse"), await connect("Order desk")];
    await head.query("drop table if exists counted; create table counted(id int); insert into counted values (1)");
    // The transaction stays open and keeps its lock on the row, while the session itself is idle.
    // That is why the list calls it sleeping.
    await head.query("begin; update counted set id = 2");
    // Not awaited here, since it can't settle until the lock is released.
    const waiting = other.query("update counted set id = 3");

    await page.getByRole("treeitem").filter({ hasText: "Shop live" }).locator(".twist").click();
    await page.getByRole("treeitem").filter({ hasText: "Sessions" }).dblclick();
    await page.getByText(/^Session \d+ blocks 1 other\. It is sleeping/).waitFor();
    await page.getByRole("row").last().getByText("This list").waitFor();
    const blocked = page.getByRole("row").filter({ hasText: "Order desk" });
    await blocked.click();
    await page.getByText("waits for").first().waitFor();

    // Gives the time of the last state change among the window's sessions that last asked for a
    // `pg_` view or ran `select 1`. The asking client has another application name, so it doesn't
    // count itself. It can only ask once its blocked update has finished.
    const latestQuestion = async (): Promise<string> => {
        const asked =
            "select max(state_change)::text as latest from pg_stat_activity where application_name = 'Pelquin' and (query like '%pg_%' or query = 'select 1')";
        const { rows } = await other.query<{ latest: string }>(asked);
        return rows[0]!.latest;
    };
    await page.getByRole("row").filter({ hasText: "Warehouse" }).click();
    await page.getByRole("button", { name: /^End session/ }).click();
    const question = page.getByRole("alertdialog");
    await question.getByText("1 session is waiting behind it.").waitFor();
    await question.getByRole("button", { name: /^End session/ }).click();
    // Ending the blocker rolls back its transaction and frees the row, so this update now goes
    // through.
    await waiting;
    await page.getByText("No session is waiting for another.").waitFor();
    await page.getByText(/^Session \d+ has ended$/).waitFor();

    if (!onWindows) {
        const reading = "select pid from pg_stat_activity where application_name = 'Pelquin' and state is not null";
        // Each PostgreSQL session has a process of its own. Stopping just these leaves `other`
        // able to query.
        const pids = (await other.query<{ pid: number }>(reading)).rows.map(({ pid }) => pid);
        const send = (signal: "SIGSTOP" | "SIGCONT"): void => pids.forEach((pid) => process.kill(pid, signal));
        send("SIGSTOP");
        try {
            await page.getByText("Shop live hasn't answered since").waitFor();
        } finally {
            // Also runs if the message never appears, so that no process stays halted.
            send("SIGCONT");
        }
        await page.getByText("No session is waiting for another.").waitFor();
    }

    const before = await latestQuestion();
    await page.clock.fastForward(6000);
    await expect.poll(latestQuestion).not.toBe(before);
    await page.getByRole("tab", { name: "Script" }).click();
    // An earlier question may still be on its way at first.
    await expect
        .poll(async () => {
            // Lets 20 seconds pass on the page and one real second for a query to reach the
            // server. An unchanged time means that none was sent; a late one only costs another
            // round.
            const hidden = await latestQuestion();
            await page.clock.runFor(20_000);
            await wait(1000);
            return (await latestQuestion()) === hidden;
        })
        .toBe(true);
    await other.end();
});
