/*
 * Drives the debugger tab through the page as a user would, while the debugger's back end runs
 * inside the test process on a simulated Oracle database. Opening the tab splits the page's
 * WebSocket traffic: debugger requests go to that back end, all others to the app. A test
 * therefore prepares its database first, then opens the tab, and may change the database's answers
 * while the page is in use. Page and back end work asynchronously, so steps wait for visible text
 * or poll a cell before they go on.
 */
import { EventEmitter } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { WebSocketRoute } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import type { WebSocket } from "ws";
import { readinessQueries } from "../../backend/oracle-debugger/readiness.ts";
import { registerOracleDebuggerIpcHandlers } from "../../backend/oracle-debugger/ipcHandlers.ts";
import { createIpc } from "../../desktop/ipc.ts";
import { decode } from "../../desktop/wire.ts";
import { startDebuggedOracle, type DebuggedOracle } from "../../tools/debuggedOracle.ts";
import { windowForEachTest } from "../../tools/windowTest.ts";

const window = windowForEachTest((userData) =>
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([{ id: "ledger", engine: "oracle", name: "Ledger test", host: "127.0.0.1", user: "ledger", database: "LEDGER" }]),
    ),
);

let oracle: DebuggedOracle | undefined;
afterEach(() => oracle?.end());

/** Sends the debugger's requests to a back end with a simulated Oracle database. All other requests go to the app. */
async function openWithOracle(database: DebuggedOracle): Promise<void> {
    // Kept before anything else can fail, so that the database is ended even if opening the tab
    // doesn't succeed.
    oracle = database;
    const ipc = createIpc();
    registerOracleDebuggerIpcHandlers(ipc, database);
    // Has to be in place before the reload below, because only sockets created afterwards are
    // routed.
    await window.context.routeWebSocket(/./, (page: WebSocketRoute) => {
        const app = page.connectToServer();
        // Has just enough of a ws socket for the back end: requests arrive as "message" events,
        // and answers leave through `send`. A `readyState` of 1 means open.
        const own = Object.assign(new EventEmitter(), {
            readyState: 1,
            send(data: Uint8Array, sent: () => void) {
                page.send(Buffer.from(data));
                sent();
            },
            // Does nothing, since the page's socket also carries the app's traffic.
            close() {},
        });
        ipc.connect(own as unknown as WebSocket);
        // The IDs of requests that went to the debugger's back end. A cancellation is recognized
        // by the ID it cancels: after request 7 went there, a message with `cancel: 7` follows it,
        // even without a channel.
        const asked = new Set<number>();
        page.onMessage((message) => {
            const { id = 0, channel = "", cancel } = decode(Buffer.from(message)) as { id?: number; channel?: string; cancel?: number };
            if (channel.startsWith("oracleDebugger:") || asked.has(cancel ?? -1)) {
                asked.add(id);
                own.emit("message", message);
            } else {
                // Once `onMessage` has a handler, Playwright no longer forwards the page's
                // messages by itself. Those from the app still reach the page automatically.
                app.send(message);
            }
        });
        page.onClose(() => own.emit("close"));
    });
    await window.page.reload();
    // A hidden element never becomes visible, which `waitFor` would expect by default.
    await window.page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    await window.page.getByRole("treeitem", { name: "Ledger test" }).click({ button: "right" });
    await window.page.getByRole("menuitem", { name: "Debug a stored program" }).click();
    await window.page.getByRole("button", { name: "Choose a program" }).click();
    // The search only finds the program once the list is open and the programs have been read.
    await window.page.getByRole("dialog").locator("input").fill("book");
    await window.page.getByRole("dialog").getByRole("option", { name: /book/i }).first().waitFor();
    await window.page.keyboard.press("Enter");
    // The routines arrive with the program's text. Until then the created call is empty, and F5
    // would have nothing to run.
    await window.page.getByText("book_month (p_month DATE)").waitFor();
}

/**
 * The second cell of a variable's row. The word boundary keeps "I" from also matching longer names
 * that start with it.
 */
const cell = (name: string) =>
    window.page
        .getByRole("row", { name: new RegExp(`^${name}\\b`) })
        .locator("td")
        .nth(1);

test("a package can be debugged with the margin, the keyboard and the table of variables", async () => {
    await openWithOracle(startDebuggedOracle());
    const { page } = window;
    await page.getByRole("textbox", { name: "P_MONTH" }).fill("2026-12-01");
    expect(await page.getByRole("textbox", { name: "The PL/SQL block that runs" }).inputValue()).toContain("P_MONTH => DATE '2026-12-01'");
    // This line only contains a comment.
    await page.locator(".margin-view-overlays .line-numbers", { hasText: /^14$/ }).click();
    await page.keyboard.press("F5");
    await page.getByText("BOOKING.BOOK_MONTH").waitFor();
    await page.getByText("Line 15,").waitFor();

    await page.getByRole("row", { name: /^L_LINE/ }).dblclick();
    await expect.poll(() => cell("AMOUNT").textContent()).toBe("590");
    await cell("L_TOTAL").dblclick();
    await page.keyboard.type("41.5");
    await page.keyboard.press("Enter");
    // After a change the frame's variables are read again, so this waits for the back end's value.
    await expect.poll(() => cell("L_TOTAL").textContent()).toBe("41.5");
    await page.keyboard.press("F10");
    await page.getByText("Line 16,").waitFor();
    await page.keyboard.press("F11");
    await page.getByText("BOOKING.POST").waitFor();
    await page.getByRole("button", { name: "BOOKING.BOOK_MONTH" }).click();
    // Expanded paths consist of scopes and names, without the frame or the stop, so they still
    // apply after stepping into POST and coming back.
    await expect.poll(() => cell("L_TOTAL").textContent()).toBe("41.5");
    // The parts are still expanded.
    expect(await cell("AMOUNT").textContent()).toBe("590");

    await window.context.grantPermissions(["clipboard-read", "clipboard-write"]);
    await page.keyboard.press("F1");
    await page.keyboard.type("copy the call stack");
    await page.keyboard.press("Enter");
    await page.getByText("Call stack and variables copied.").waitFor();
    const copied = await page.evaluate(() => navigator.clipboard.readText());
    expect(copied).toContain("LEDGER.BOOKING.POST, line 5\nLEDGER.BOOKING.BOOK_MONTH, line 16\n");
    // L_TOTAL belongs to the frame chosen above, whose variables have replaced those of POST in
    // the tab.
    expect(copied).toContain("\nL_TOTAL = 41.5 (String)\n");

    // This removes the breakpoint only because its move from 14 to 15 was saved in the tab's
    // state. Otherwise the click would add a second one.
    await page.locator(".margin-view-overlays .line-numbers", { hasText: /^15$/ }).click();
    await page.getByText("0 breakpoints").waitFor();
    await page.keyboard.press("F5");
    await page.getByText("Booked 3581.5").waitFor();
    // Changes are kept only if the tab's state says so explicitly, which a new tab's doesn't.
    await page.getByText("Its uncommitted changes have been rolled back.").waitFor();
});

test("missing rights are shown with the statements that grant them, and are checked again", async () => {
    const database = startDebuggedOracle();
    // With no rows for either query, both the right and the network access are missing, which
    // gives the 2 things counted below.
    database.answer(readinessQueries.rights);
    database.answer(readinessQueries.network);
    await openWithOracle(database);
    const { page } = window;
    await page.keyboard.press("F5");
    await page.getByText("The login LEDGER can't debug yet: 2 things are missing.").waitFor();
    expect(await page.locator(".sql-box").textContent()).toContain("GRANT DEBUG CONNECT SESSION TO LEDGER;");
    database.answer(readinessQueries.rights, "DEBUG CONNECT SESSION");
    database.answer(readinessQueries.network, "127.0.0.1|4000|4999|GRANTED");
    await page.getByRole("button", { name: "Check again" }).click();
    // No breakpoint is set in this test, so the program stops here by itself after starting.
    await page.getByText("Line 9,").waitFor();
    await page.keyboard.press("Shift+F5");
    // Without `exact`, longer texts that contain this one would match too.
    await page.getByText("Stopped.", { exact: true }).waitFor();
});

test("a breakpoint with a condition shows why it stopped", async () => {
    await openWithOracle(startDebuggedOracle());
    const { page } = window;
    const line = page.getByText("post(l_line);");
    await line.click({ button: "right" });
    await page.getByRole("menuitem", { name: "Set a condition for the breakpoint…" }).click();
    const condition = page.getByRole("textbox", { name: "Condition" });
    await condition.fill("l_line.amount >");
    await condition.press("Enter");
    await page.getByText("The condition needs a variable or a value at its end.").waitFor();
    await condition.fill("l_line.amount > 600");
    await condition.press("Enter");
    await page.getByText("1 breakpoint").waitFor();
    await line.click();
    await page.keyboard.press("F5");
    await page.getByText("Stopped here: l_line.amount > 600").waitFor();
    // The first line's amount is 590, which isn't above 600, so the first pass goes through and
    // the second one stops.
    expect(await cell("I").textContent()).toBe("2");
    await cell("L_TOTAL").dblclick();
    // The value is accepted as text here. The error only appears once the program runs on with it.
    await page.keyboard.type("x");
    await page.keyboard.press("Enter");
    await expect.poll(() => cell("L_TOTAL").textContent()).toBe("x");
    await line.click({ button: "right" });
    // Switched off during the session, the breakpoint stays in the list but can't stop a later
    // pass before the error is reached.
    await page.getByRole("menuitem", { name: "Switch the breakpoint on or off" }).click();
    await page.locator(".breakpoint-off").waitFor();
    await page.keyboard.press("F5");
    await page.getByText("numeric or value error").waitFor();
});
