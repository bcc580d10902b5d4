import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, BrowserContext, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect } from "vitest";
import { launchBrowser } from "./browserTest.ts";
import { startApp, type RunningApp } from "./runningApp.ts";
import { buildApp } from "./setup.mjs";

/** The app and its window at the start of a test: newly started, with nothing saved yet. */
export interface WindowUnderTest {
    page: Page;
    context: BrowserContext;
    app: RunningApp;
    userData: string;
    /** Opens the window again and waits until it is ready for keys. */
    open: () => Promise<void>;
    start: () => Promise<void>;
    /** The text that the code editor shows. */
    scriptText: () => Promise<string>;
    /** Uses the status bar of the active script. */
    chooseLanguage: (name: string) => Promise<void>;
}

/** Without this file, the app opens its sample shop. */
const noConnections = (userData: string): void => writeFileSync(join(userData, "connections.json"), "[]");

/** `begin` and `end` run before and after everything that needs a window to itself. */
function windowUnderTest(prepare: (userData: string) => void) {
    let browser: Browser;
    let complaints: string[];

    const window = {
        async start() {
            // The old window may have complained that its back end is gone.
            complaints = [];
            window.app = await startApp(window.userData);
        },
        open: async () => show(await window.context.newPage()),
        // The editor displays spaces as no-break spaces.
        scriptText: async () => (await window.page.locator(".view-line").allTextContents()).join("\n").replaceAll("\u00a0", " "),
        async chooseLanguage(name) {
            await window.page.getByRole("button", { name: "Language:" }).click();
            await window.page.getByRole("menuitemradio", { name, exact: true }).click();
            await window.page.getByRole("button", { name: `Language: ${name}` }).waitFor();
        },
    } as WindowUnderTest;

    async function show(page: Page): Promise<void> {
        window.page = page;
        page.on("pageerror", (error) => complaints.push(String(error)));
        page.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
        await page.goto(window.app.address);
        await page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
    }

    beforeAll(async () => {
        await buildApp();
        browser = await launchBrowser();
    });
    afterAll(() => browser.close());
    return {
        window,
        async begin() {
            window.userData = mkdtempSync(join(tmpdir(), "pelquin-"));
            prepare(window.userData);
            const starting = window.start();
            window.context = await browser.newContext({ colorScheme: "light" });
            const page = await window.context.newPage();
            await starting;
            await show(page);
        },
        async end() {
            await window.context.close();
            await window.app.end();
            rmSync(window.userData, { recursive: true });
            expect(complaints).toEqual([]);
        },
    };
}

/**
 * Gives every test of the file its own window. A test fails if the window logs an error to its console. `prepare` can add files to the user
 * data.
 */
export function windowForEachTest(prepare: (userData: string) => void = noConnections): WindowUnderTest {
    const { window, begin, end } = windowUnderTest(prepare);
    beforeEach(begin);
    afterEach(end);
    return window;
}

/** One window for all tests of the file, for tests that need no more than a new script. A start takes far longer than most tests. */
export function windowForAllTests(prepare: (userData: string) => void = noConnections): WindowUnderTest {
    const { window, begin, end } = windowUnderTest(prepare);
    beforeAll(begin);
    beforeEach(async () => {
        const { page } = window;
        while ((await page.getByRole("tab").count()) > 0) {
            const closed = page.getByRole("tab", { selected: true });
            const id = await closed.getAttribute("id");
            await page.keyboard.press("Control+W");
            // The last statement of a test may still be running.
            const isAsked = await page.waitForFunction(
                (tab) => (document.querySelector('[role="alertdialog"]') ? "yes" : !document.getElementById(tab!) && "no"),
                id,
            );
            if ((await isAsked.jsonValue()) === "yes") {
                const close = page.getByRole("button", { name: "Cancel the query and close" });
                const isClicked = await close.click({ timeout: 2000 }).then(
                    () => true,
                    () => false,
                );
                if (!isClicked) {
                    // The question has disappeared, because the statement has ended. The tab now closes without one.
                    continue;
                }
            }
            await page.locator(`[id="${id}"]`).waitFor({ state: "detached" });
        }
        await page.keyboard.press("Control+T");
        await page.locator(".code-editor :focus").waitFor({ state: "attached" });
    });
    afterAll(end);
    return window;
}
