import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { expect, test } from "vitest";
import { MCP_SERVER_CHANNELS, type McpServerRequests } from "../../backend/mcp-server/requests.ts";
import { connectToApp } from "../../tools/backendTest.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) => {
    const file = join(userData, "shop.db");
    const shop = new DatabaseSync(file);
    shop.exec("create table orders (id integer primary key, status text); insert into orders (status) values ('new'), ('new'), ('paid')");
    shop.close();
    const connection = { id: "shop", engine: "sqlite", name: "Shop", file, assistant: "ask", production: true };
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([connection, { ...connection, id: "other", name: "Hidden", assistant: undefined }]),
    );
    writeFileSync(join(userData, "assistant.json"), JSON.stringify({ isOn: true, port: 0 }));
});

test("the assistant reads by itself, and what it wants to change waits for the user", async () => {
    const { page, app } = window;
    const backend = await connectToApp(await app.newAddress());
    const server = backend.client<McpServerRequests>(MCP_SERVER_CHANNELS);
    const token = await server.token();
    let address = "";
    const watching = server.watch().onPart((state) => (address = state.address ?? address));
    await expect.poll(() => address).not.toBe("");
    watching.cancel();
    // After a reload, the window connects again.
    await page.reload();
    await page.locator("#splash-screen.hidden").waitFor({ state: "attached" });

    const client = new Client({ name: "Month\nend.", version: "1" }, { versionNegotiation: { mode: "auto" } });
    const headers = { Authorization: `Bearer ${token}` };
    await client.connect(new StreamableHTTPClientTransport(new URL(address), { requestInit: { headers } }));
    const run = (sql: string, signal?: AbortSignal) =>
        client.callTool({ name: "run_query", arguments: { connection: "shop", sql } }, { signal });
    expect(await client.callTool({ name: "list_connections", arguments: {} })).toMatchObject({
        structuredContent: { connections: [{ id: "shop", mayAskForChanges: true }] },
    });
    expect(await run("select count(*) as n from orders")).toMatchObject({ structuredContent: { columns: ["n"], rows: [["3"]] } });

    const change = "update orders set status = 'open' where status = 'new'";
    const question = page.getByRole("alertdialog");
    const refused = run(change);
    await question.getByRole("heading", { name: "Let the assistant change 2 rows of Shop?" }).waitFor();
    await question.getByText(change).waitFor();
    await question.getByText('A program that calls itself "Month end" asks.').waitFor();
    expect(await question.locator(".approval-place").innerText()).toMatch(/^Production\s+Shop\s+\/.*shop\.db$/);
    await page.keyboard.press("Escape");
    expect(await refused).toMatchObject({ isError: true, content: [{ text: expect.stringContaining("The user has refused this.") }] });

    const gone = new AbortController();
    const givenUp = run(change, gone.signal);
    await question.waitFor();
    gone.abort();
    await expect(givenUp).rejects.toThrow();
    await question.waitFor({ state: "detached" });

    const allowed = run("update orders set status = 'op\u202Een' -- all of them\r where status = 'new'");
    await question.getByText("'op⟨U+202E⟩en' where status = 'new'").waitFor();
    await question.getByRole("button", { name: "Change 2 rows" }).click();
    expect(await allowed).toMatchObject({ structuredContent: { changed: 2 } });

    // The user must scroll to the end of a long text before it can run, and a double click allows only one question.
    const hidden = run(`insert into orders (status) values\n${"('x'),\n".repeat(100)}('y'); drop table orders`);
    const allow = question.getByRole("button", { name: "Run it" });
    await question.getByText("You can run it once you have scrolled to its end.").waitFor();
    expect(await allow.isDisabled()).toBe(true);
    await question.locator(".shown-texts").evaluate((box) => box.scrollTo(0, box.scrollHeight));
    await expect.poll(() => allow.isDisabled()).toBe(false);
    await page.keyboard.press("Escape");
    await hidden;
    const both = [run("create table one (n int)"), run("create table two (n int)")];
    await allow.dblclick();
    await Promise.race(both);
    await question.getByText("create table").waitFor();
    await page.keyboard.press("Escape");
    expect((await Promise.all(both)).filter(({ isError }) => isError)).toHaveLength(1);

    // If another question replaces the current one, a mouse pointer that is already over the button can't allow it by accident.
    const withdrawn = new AbortController();
    const first = run("create table three (n int)", withdrawn.signal);
    await question.getByText("create table three").waitFor();
    await allow.hover();
    const second = run("create table four (n int)");
    withdrawn.abort();
    await expect(first).rejects.toThrow();
    await question.getByText("create table four").waitFor();
    await expect.poll(() => allow.getAttribute("aria-disabled")).toBeNull();
    await page.mouse.down();
    await page.mouse.up();
    await page.keyboard.press("Escape");
    expect(await second).toMatchObject({ isError: true });

    const many = ["a", "b", "c"].map((name) => run(`create table ${name} (n int)`));
    await question.getByText("create table").waitFor();
    await page.keyboard.press("Escape");
    await question.getByRole("button", { name: "Refuse all its questions" }).click();
    expect((await Promise.all(many)).map(({ isError }) => isError)).toEqual([true, true, true]);
    await question.waitFor({ state: "detached" });

    const open = async (command: string): Promise<void> => {
        await page.keyboard.press("F1");
        await page.keyboard.type(command);
        await page.getByRole("option", { name: command }).click();
    };
    await open("What the assistant did (record)");
    await page.getByRole("heading", { name: "Today it changed 2 rows of Shop, twice. You allowed each." }).waitFor();
    await page.getByRole("row", { name: "2 rows changed" }).click();
    await page.getByRole("region", { name: "The chosen entry" }).getByText("update orders set status = … where status = …").waitFor();
    await open("Assistant settings: what it may do");
    await page.getByLabel("What the assistant may do on Shop").selectOption("No assistant");
    await page.getByRole("heading", { name: "nothing is open to it yet" }).waitFor();
    expect(await run("select 1")).toMatchObject({ isError: true, content: [{ text: expect.stringContaining("hasn't opened Shop") }] });
    await client.close();

    // One setting doesn't undo a change that was just made to another.
    await page.getByRole("textbox", { name: "Port" }).fill("4731");
    await page.getByRole("checkbox", { name: "Assistant on" }).click();
    await page.getByRole("heading", { name: "The assistant is switched off." }).waitFor();
    expect(await page.getByRole("textbox", { name: "Port" }).inputValue()).toBe("4731");
});
