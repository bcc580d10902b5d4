/*
 * Drives the whole app against a scripted server: it reads the headline, edits a step, restarts
 * and saves. The server records its calls in `called`, so the test can compare what was sent with
 * the statement on the page. Each stage depends on the state that the one before it left.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { exampleAgent } from "../../tools/exampleAgent.ts";
import { startScriptedAgent } from "../../tools/scriptedAgent.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const called: [string, string[]][] = [];
const server = await startScriptedAgent({ tables: exampleAgent, called: (call, values) => void called.push([call, values]) });
afterAll(() => server.end());

const window = windowForEachTest((userData) => {
    const connection = { id: "shop", engine: "mssql", name: "Shop", host: "127.0.0.1", port: server.port, user: "anna", tls: "off" };
    writeFileSync(join(userData, "connections.json"), JSON.stringify([connection]));
});

test("the headline names the failed job; changing one of its steps runs exactly the statement that is shown", async () => {
    const { page } = window;
    await page.getByRole("treeitem").filter({ hasText: "Shop" }).locator(".twist").click();
    await page.getByRole("treeitem", { name: "Jobs" }).dblclick();
    await page.getByRole("heading", { name: "Month end failed at 00:12 in step 3, Write archive." }).waitFor();
    await page.getByRole("grid", { name: "Runs of Month end" }).getByText("Violation of PRIMARY KEY").waitFor();
    await page.getByRole("button", { name: "Edit" }).click();

    const steps = page.getByRole("grid", { name: "Steps" });
    await steps.getByText("Write archive").click();
    // Selecting a step alone mustn't count as a change.
    expect(await page.getByRole("region", { name: "Unsaved changes" }).count()).toBe(0);
    // "x" isn't a number, so the Ctrl+S that follows mustn't save anything. The check that
    // `called` is empty confirms this further down.
    await page.getByRole("textbox", { name: "More tries" }).fill("x");
    await page.keyboard.press("Control+s");
    await page.getByRole("textbox", { name: "More tries" }).fill("2");
    await page.getByText("EXEC msdb.dbo.sp_update_jobstep @job_name = N'Month end', @step_id = 3, @retry_attempts = 2;").waitFor();

    // Unsaved changes are still there after a restart.
    await page.close();
    // From here on the page is read from `window` again, since the `page` taken at the beginning
    // belongs to the app that has ended.
    await window.app.end();
    await window.start();
    await window.open();
    await window.page.getByText("@step_id = 3, @retry_attempts = 2;").waitFor();
    // Neither the attempt with "x" nor the restart has changed anything on the server.
    expect(called).toEqual([]);
    await window.page.keyboard.press("Control+s");
    await window.page.getByText("Month end has been saved.").waitFor();
    expect(called).toEqual([["sp_update_jobstep @job_name = @p1, @step_id = @p2, @retry_attempts = @p3", ["Month end", "3", "2"]]]);
    await window.page.getByRole("region", { name: "Unsaved changes" }).waitFor({ state: "detached" });
});
