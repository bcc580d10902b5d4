/*
 * Runs the built program with a real headless browser and watches it from outside, through a
 * second DevTools connection. `start` launches the back end, and `windowOf` waits for the port
 * that the browser writes into its profile, connects and returns the page once its splash screen
 * is gone. The tests then close, crash or signal the window and check that the back end goes on or
 * ends with code 0. Each test has its own data folder, so no profile or saved text carries over.
 */
import { spawn, type ChildProcess } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { WebSocket } from "ws";
import { buildApp } from "../tools/setup.mjs";
import { onWindows } from "../tools/systems.ts";
import { findBrowser } from "./browser.ts";

/**
 * The back ends still running. One that exits takes itself out, so the clean-up kills just those a
 * test has left.
 */
const apps = new Set<ChildProcess>();
let builtApp: string;
let folder: string;
let userData: string;

beforeAll(async () => {
    builtApp = await buildApp();
}, 120_000);
beforeEach(({ skip }) => {
    skip(onWindows, "the test's browser is a script, which Windows can't start");
    folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    userData = join(folder, "data");
    // The same browser and window as in use, but headless, and with a second connection for the test.
    writeFileSync(join(folder, "browser"), `#!/bin/sh\nexec "${findBrowser()}" --headless=new --remote-debugging-port=0 "$@"\n`, {
        mode: 0o700,
    });
});
afterEach(() => {
    // Ends the browser, too, if a test has failed half-way.
    apps.forEach((app) => app.kill("SIGKILL"));
    apps.clear();
    // The browser's processes may still be writing to the profile while they die, so removal is
    // tried again a few times.
    rmSync(folder, { recursive: true, maxRetries: 5, retryDelay: 200 });
});

function start(): { process: ChildProcess; ended: Promise<{ code: number | null; output: string }> } {
    // `DISPLAY` needs some value, or the program would refuse to open a window on Linux without a
    // screen. The headless browser doesn't use it.
    const child = spawn(process.execPath, [join(builtApp, "backend/main.js")], {
        env: { ...process.env, PELQUIN_DATA: userData, PELQUIN_BROWSER: join(folder, "browser"), DISPLAY: "none" },
        stdio: ["ignore", "pipe", "inherit"],
    });
    apps.add(child);
    let output = "";
    child.stdout.on("data", (text: Buffer) => {
        output += text.toString();
    });
    return {
        process: child,
        ended: new Promise((resolve) => {
            child.on("exit", (code) => {
                apps.delete(child);
                resolve({ code, output });
            });
        }),
    };
}

const portFile = (): string => join(userData, "window/DevToolsActivePort");

const writtenPort = (): string => (existsSync(portFile()) ? readFileSync(portFile(), "utf8") : "");

async function windowOf(): Promise<Page> {
    // The line break shows that the port's line is complete. Digits alone could be the first part
    // of a longer number.
    await expect.poll(writtenPort).toMatch(/^\d+\n/);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${writtenPort().split("\n")[0]}`);
    const context = browser.contexts()[0]!;
    // The browser answers before it has its window.
    const page = context.pages()[0] ?? (await context.waitForEvent("page"));
    // A hidden element never becomes visible, so it is enough that it is attached with this class.
    await page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    return page;
}

test("the window opens, recovers from a crash with its text, and ends the back end when it closes", async () => {
    const app = start();
    const page = await windowOf();
    await page.locator(".code-editor").click();
    await page.keyboard.press("Control+A");
    await page.keyboard.type("SELECT 1");

    // Another program that finds the page's cookie in the browser's files must not be taken for the window.
    const [cookie] = await page.context().cookies(page.url());
    const headers = { cookie: `${cookie!.name}=${cookie!.value}`, origin: new URL(page.url()).origin };
    const stranger = new WebSocket(page.url().replace("http", "ws"), { headers });
    // Cookie and origin are right, but the key given to the window through the pipe is missing. If
    // the connection opened, this would resolve to `undefined` and the check would fail.
    expect(await new Promise((resolve) => stranger.on("error", ({ message }) => resolve(message)).on("open", resolve))).toContain("403");

    // Uses the same data folder as the first, so it has to notice that one and end by itself.
    const second = await start().ended;
    expect(second).toEqual({ code: 0, output: "Pelquin is running already; its window is in front now.\n" });

    const crashed = page.waitForEvent("crash");
    // Not awaited, because a page that crashes may never answer the command. The listener above is
    // set first, so the crash can't be missed.
    void page
        .context()
        .newCDPSession(page)
        .then((devTools) => devTools.send("Page.crash"))
        .catch(() => {});
    await crashed;
    // This only ends the test's connection. The browser runs on, and a new connection finds the
    // reloaded page.
    await page.context().browser()!.close();
    const again = await windowOf();
    // The editor shows a space as a no-break space.
    await expect.poll(() => again.locator(".view-line").textContent()).toBe("SELECT\u00a01");

    await again.close();
    expect((await app.ended).code).toBe(0);
});

test("a window with an open transaction asks before it closes", async () => {
    // The program hasn't started yet, so the test has to create the data folder for the connection
    // it prepares.
    mkdirSync(userData, { mode: 0o700 });
    // SQLite takes an empty file as an empty database.
    writeFileSync(join(folder, "shop.db"), "");
    writeFileSync(
        join(userData, "connections.json"),
        JSON.stringify([{ id: "shop", engine: "sqlite", name: "Shop", file: join(folder, "shop.db") }]),
    );
    const app = start();
    const page = await windowOf();
    await page.getByRole("button", { name: "Choose a connection" }).click();
    await page.getByRole("menuitemradio", { name: "SQLite Shop" }).click();
    await page.locator(".code-editor").click();
    // `begin` without a commit leaves the inserted row pending, which is what the window has to
    // warn about.
    await page.keyboard.insertText("create table t(a);begin;insert into t values(1);");
    await page.keyboard.press("F5");
    await page.getByText("1 row not committed").waitFor();
    // A new tab hides the notice. The question must come even when the open transaction belongs to
    // a tab that isn't in front.
    await page.keyboard.press("Control+T");
    await page.getByText("1 row not committed").waitFor({ state: "hidden" });

    const asked = page.waitForEvent("dialog");
    // Without this option the page would close without running its `beforeunload` handlers, and
    // nobody would be asked.
    await page.close({ runBeforeUnload: true });
    const question = await asked;
    expect(question.type()).toBe("beforeunload");
    // Dismissing means staying. The notice is then visible again, so the page has gone back to the
    // tab with the transaction.
    await question.dismiss();
    await page.getByText("1 row not committed").waitFor();

    // A program that is told to end doesn't ask the user again.
    const closed = page.waitForEvent("close");
    app.process.kill("SIGTERM");
    await closed;
    expect((await app.ended).code).toBe(0);
});

test("after a crash of the browser, a new one shows the window and the program continues", async () => {
    const app = start();
    const page = await windowOf();
    // The crashed browser would leave its port behind. With the file gone, `windowOf` waits until
    // the new browser has written its own.
    rmSync(portFile());
    const devTools = await page.context().browser()!.newBrowserCDPSession();
    void devTools.send("Browser.crash").catch(() => {});
    const again = await windowOf();
    const closed = again.waitForEvent("close");
    app.process.kill("SIGTERM");
    await closed;
    expect((await app.ended).code).toBe(0);
});

test("the window closes when the program is asked to end", async () => {
    const app = start();
    const page = await windowOf();
    expect(page.url()).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/[\w-]{43}\/$/);
    const closed = page.waitForEvent("close");
    app.process.kill("SIGTERM");
    await closed;
    expect((await app.ended).code).toBe(0);
});
