/*
 * Tests plan tabs in a real window, from the script to the picture of the plan and back. Both
 * tests share one window, whose single connection leads to a PostgreSQL server. The first test
 * needs that server and is skipped without it; the second works on pasted text and a sample file,
 * so it runs either way.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { windowForAllTests } from "../../tools/windowTest.ts";

/**
 * Awaited at the top level because runIf needs the answer while the tests are being collected.
 */
const server = await databaseServer("postgresql");
const window = windowForAllTests((userData) => {
    const shop = { id: "shop", engine: "pgsql", name: "Shop", host: "127.0.0.1", port: server?.port, user: "postgres", tls: "off" };
    writeFileSync(join(userData, "connections.json"), JSON.stringify([shop]));
});

test.runIf(server)(
    "with the keyboard only: the plan of a statement, its steps, and real plans that ask before they change data",
    async () => {
        const { page } = window;
        const { keyboard } = page;
        await page.getByRole("button", { name: "Choose a connection" }).click();
        await page.getByRole("menuitemradio", { name: "Shop" }).click();
        // By then the focus is back in the script.
        await page.locator(".bar .connection", { hasText: "Shop" }).waitFor();
        // PostgreSQL shows a temporary table just to the session that created it, so the plans
        // below also prove that they are made in the script's own session.
        await keyboard.insertText("create temp table basket as select n from generate_series(1, 5000) s(n);");
        await keyboard.press("F5");
        await page.getByText("CREATE done").waitFor();

        await keyboard.press("Control+A");
        await keyboard.insertText("select n from basket order by n desc");
        await keyboard.press("Control+L");
        // Either step may be the most expensive one, depending on the server's estimates, so both
        // headings are accepted.
        await page.getByRole("heading", { name: /of the expected cost goes into reading all of basket|into sorting by/ }).waitFor();
        const chosen = page.locator(".operator-panel h2");
        // The result is drawn on the right and its input to the left, so this leads to the sort
        // whichever step was selected at first.
        await keyboard.press("ArrowRight");
        await expect.poll(() => chosen.innerText()).toBe("Sort");
        await keyboard.press("ArrowLeft");
        await expect.poll(() => chosen.innerText()).toBe("Read whole table");
        await page.reload();
        await expect.poll(() => chosen.innerText()).toBe("Read whole table");

        // The plan has its own tab by now, so the script and its editor need the focus again
        // before any keys are pressed.
        await page.getByRole("tab").first().click();
        await page.locator(".code-editor").first().click();
        await keyboard.press("Control+M");
        await keyboard.press("Control+A");
        await keyboard.insertText("delete from basket");
        await keyboard.press("F5");
        // A real plan has to run the statement, and this one would empty the table, hence the
        // question.
        await page.getByRole("alertdialog").getByText("The real plan of this DELETE runs it on Shop").waitFor();
        await page.getByRole("button", { name: "Run and roll back" }).click();
        await page.getByText("The statement's changes have been rolled back.").waitFor();
        await page.getByRole("button", { name: "Show the plan" }).click();
        // A real plan is measured in milliseconds, whereas the estimate above spoke of the
        // expected cost.
        await page.getByRole("heading", { name: /ms went into/ }).waitFor();
    },
);

test("a plan from another program can be pasted, and shows the index that the server suggests", async () => {
    const { page } = window;
    await page.getByRole("button", { name: /^New tab/ }).click();
    await page.getByRole("menuitem", { name: "Execution plan" }).click();
    await page.getByRole("button", { name: "Open an execution plan…" }).waitFor();
    // The event is built inside the page, where DataTransfer exists, and leaves the system's
    // clipboard alone. It must bubble to reach listeners above the body.
    const paste = (text: string): Promise<void> =>
        page.evaluate((pasted) => {
            const clipboardData = new DataTransfer();
            clipboardData.setData("text/plain", pasted);
            document.body.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
        }, text);
    // The refused text comes first to show that the same tab still takes a plan afterwards.
    await paste("select 1");
    await page.getByRole("alert").getByText("This isn't an execution plan that Pelquin can read").waitFor();
    await paste(readFileSync(join(import.meta.dirname, "samples/parallelScan.sqlplan"), "utf8"));
    await page.getByRole("heading", { name: "97 % of 96 ms went into reading all of Orders." }).waitFor();
    await page.getByRole("button", { name: "Open in a script" }).click();
    await expect.poll(window.scriptText).toContain("CREATE INDEX [IX_Orders_CustomerId]");
});
