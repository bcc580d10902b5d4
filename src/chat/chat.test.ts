/*
 * Runs the app in a window with a scripted agent and an SQLite table of 412 rows, and checks what
 * the chat shows. The tests open a chat, hand over the agent's turn with `play`, and then send a
 * message with `say`. The turn is set first so that it is ready when the message starts the agent.
 * `play` and `window` are shared by the tests, and the setup assigns a new `play` along with the
 * data.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { begun, finished, makePlayedAgent, streamed, type PlayedTurn } from "../../tools/playedAgent.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

let play: (turn: PlayedTurn) => void;

const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const shop = new DatabaseSync(file);
    // The query counts i from 1 to 412. The day is 28 + i % 4, so it stays between 28 and 31, and
    // i = 1 gives 2026-12-29. Every status is 'new', so a change of that status affects all 412
    // rows.
    shop.exec(`create table orders (id integer primary key, day text, status text);
        with recursive n(i) as (select 1 union all select i + 1 from n where i < 412)
        insert into orders (day, status) select '2026-12-' || (28 + i % 4), 'new' from n`);
    shop.close();
    // The agent's calls name the connection by its id, "shop", while the chat shows its name,
    // "Webshop".
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([{ id: "shop", engine: "sqlite", name: "Webshop", file, assistant: "ask" }]),
    );
    writeFileSync(join(userData, "assistant.json"), JSON.stringify({ isOn: true, port: 0 }));
    const agent = makePlayedAgent(join(userData, "bin"));
    ({ play } = agent);
    // Agents that are installed on this computer must not affect the test.
    process.env.PATH = `${join(userData, "bin")}:${process.env.PATH}`;
});

async function openChat(): Promise<void> {
    const { page } = window;
    await page.getByRole("button", { name: /^New tab/ }).click();
    await page.getByRole("menuitem", { name: "Chat with the assistant" }).click();
    // The chat page is loaded lazily, so the focused text box shows that it is ready.
    await page.locator("textarea:focus").waitFor();
    await page.getByRole("button", { name: "Choose a connection" }).click();
    await page.getByRole("menuitemradio", { name: /Webshop/ }).click();
}

async function say(text: string): Promise<void> {
    const message = window.page.getByRole("textbox", { name: "Message" });
    await message.fill(text);
    await message.press("Enter");
}

const change = "update orders set status = 'open' where status = 'new'";

test("a conversation reads by itself, asks before changes, and continues after a restart", async () => {
    await openChat();
    const { page } = window;
    const log = page.getByRole("log");
    const sql = "select id, day, status from orders";
    // The order of the calls matters: the pages below are found by position, so 0 is the query, 1
    // the table's rows and 2 its description. The change comes last and holds the turn until the
    // user has answered.
    play([
        begun,
        ...streamed("m1", "I'll look at the ", "**orders**. <img src=x>"),
        { $call: "run_query", id: "t1", given: { connection: "shop", sql } },
        { $call: "read_table", id: "t3", given: { connection: "shop", table: "orders" } },
        { $call: "describe_table", id: "t4", given: { connection: "shop", table: "orders" } },
        ...streamed("m2", "They stay on `new`:\n\n```sql\nselect 1\n```"),
        { $call: "run_query", id: "t2", given: { connection: "shop", sql: change } },
        ...streamed("m3", "Done."),
        finished,
    ]);
    await say("Why do we have so few open orders?");
    await log.locator("strong", { hasText: "orders" }).waitFor();
    // Nothing that a model writes becomes a part of the page.
    await log.getByText("<img src=x>").waitFor();

    // From here on the conversation waits for the user, so nothing moves under the mouse.
    await log.getByText("Let the assistant change 412 rows of Webshop?").waitFor();
    const pageOf = (result: number) => page.frameLocator(`.result-page >> nth=${result}`);
    const rowsOf = (result: number) => pageOf(result).getByRole("row");
    // The counts include the header: 100 and 50 rows at first, then 412 + 1 = 413. The query's new
    // data replaces the old, while the table's further rows are appended.
    for (const [result, before] of [101, 51].entries()) {
        await expect.poll(() => rowsOf(result).count()).toBe(before);
        // Goes to the button itself: just after a scroll, the browser may still give a click of the mouse to another frame.
        await pageOf(result).getByRole("button", { name: "Show more rows" }).dispatchEvent("click");
        // The page's note also says why no more rows came.
        await expect.poll(() => pageOf(result).locator("p").innerText()).toBe("412 rows.");
        expect(await rowsOf(result).count()).toBe(413);
    }

    await rowsOf(2).filter({ hasText: "INTEGER" }).waitFor();
    // A page is removed when it is out of sight. When it comes back, it shows what the user had loaded.
    const fold = log.getByRole("button", { name: /^Read from Webshop/ });
    await fold.click();
    // Without this wait, the count below could still come from the old page instead of one that
    // was built again from the remembered data.
    await page.locator(".result-page >> nth=2").waitFor({ state: "detached" });
    await fold.click();
    await expect.poll(() => rowsOf(0).count()).toBe(413);

    // The question waits in the conversation, and no dialog takes the keyboard focus.
    await log.getByText("Let the assistant change 412 rows of Webshop?").waitFor();
    // The count is read once, without polling, because the question is already visible. The dialog
    // opens only with the click below.
    expect(await page.getByRole("alertdialog").count()).toBe(0);
    await page.getByRole("tab", { name: /Waiting for your answer/ }).waitFor();
    await log.getByRole("button", { name: "Review it…" }).click();
    await page.getByRole("alertdialog").getByText(change).waitFor();
    await page.getByRole("button", { name: "Change 412 rows" }).click();
    await log.getByText("Done.").waitFor();
    await log.getByText("Changed Webshop").waitFor();

    // This is the SQL block from the agent's second text. The script gets its content without the
    // fence.
    await log.locator(".answer").getByRole("button", { name: "Open in a script" }).click();
    await expect.poll(window.scriptText).toBe("select 1");

    // Ends and starts the app on the same user data, so what follows must come from the saved
    // tabs.
    await window.app.end();
    await page.close();
    await window.start();
    await window.open();
    // The agent answers with what it was given at its start, which shows whether the saved id of
    // the conversation reached it.
    play([begun, ...streamed("m4", "$given"), finished]);
    await window.page.getByRole("tab", { name: /Why do we have/ }).click();
    // The saved conversation must be loaded before the next message. Otherwise `sendMessage` would
    // begin from an empty one, without the agent's id.
    await window.page.getByRole("log").getByText("Done.").waitFor();
    await say("And now?");
    await window.page.getByRole("log").getByText("--resume conversation-1").waitFor();
}, 60_000);

test("a result stays under the mouse while the answer grows", async () => {
    await openChat();
    const { page, userData } = window;
    // The agent pauses its turn until this file exists, so the test decides when the answer grows.
    const pressed = join(userData, "pressed");
    const rows = { $call: "run_query", id: "t1", given: { connection: "shop", sql: "select * from orders" } };
    play([begun, rows, { $until: pressed }, ...streamed("m1", "They are all new.\n\n".repeat(20)), finished]);
    await say("Which orders are there?");
    const result = page.frameLocator(".result-page");
    await result.getByRole("button", { name: "Show more rows" }).hover();
    // The distance in pixels from the visible part to the end of the log. For example, 900 high,
    // 600 visible and scrolled by 300 gives 0.
    const toEnd = (): Promise<number> =>
        page.getByRole("log").evaluate(({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop);
    await expect.poll(toEnd).toBeLessThan(1);
    await page.mouse.down();
    // Focus in the frame shows that the press has arrived there. Only then may the answer go on.
    await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("IFRAME");
    writeFileSync(pressed, "");
    await page.getByText("The assistant is working").waitFor({ state: "detached" });
    // The twenty paragraphs went below the visible part, so the log didn't follow them while the
    // button was pressed.
    expect(await toEnd()).toBeGreaterThan(100);
    // A click needs the press and the release on the same element, so the rows load only if the
    // button hasn't moved away.
    await page.mouse.up();
    await expect.poll(() => result.getByRole("row").count()).toBe(413);
});

test("a stopped answer is kept, and a failure says what to do", async () => {
    await openChat();
    const log = window.page.getByRole("log");
    // The wait is long enough that the turn ends through the Stop button and not by itself.
    play([begun, ...streamed("m1", "Let me think."), { $wait: 60_000 }]);
    await say("Hello");
    await log.getByText("Let me think.").waitFor();
    await window.page.getByRole("button", { name: "Stop" }).click();
    await log.getByText("Stopped.").waitFor();
    // This call is only announced and never gets a result, because the agent exits right after it.
    // It must then show as interrupted, not as still running.
    const call = { type: "tool_use", id: "c1", name: "mcp__pelquin__run_query", input: { connection: "shop", sql: "select 1" } };
    play([begun, { type: "assistant", message: { id: "m2", content: [call] } }, { $exit: 3, says: "Out of memory" }]);
    await say("Look");
    await log.getByText("Its message: Out of memory").waitFor();
    await log.getByText("Interrupted").waitFor();
    play([begun, { ...finished, is_error: true, result: "Not logged in · Please run /login" }]);
    await say("Hello again");
    await log.getByText("Run “claude” in a terminal, sign in there").waitFor();
});
