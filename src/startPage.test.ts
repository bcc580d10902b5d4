/*
 * Runs the built app in a real browser and checks what its start page shows before the interface's
 * code arrives: the theme's colours, the logo and the spinner. One app and one browser serve all
 * tests, and each test opens pages in contexts of its own, so stored themes and changed clocks
 * don't reach the next one. What a page needs before its first script runs is passed to
 * `openStartPage` as `prepare`.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { launchBrowser, paintedColours } from "../tools/browserTest.ts";
import { startApp, type RunningApp } from "../tools/runningApp.ts";
import { buildApp } from "../tools/setup.mjs";
import { APP_STORE_KEY, THEME_BACKGROUND_COLORS, THEME_CHROME_COLORS, TITLEBAR_HEIGHT } from "./utils/darkMode.ts";

const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
let app: RunningApp;
let browser: Browser;

// The build must be done before the app starts, but the app and the browser don't wait for each
// other. The limit of two minutes leaves time for the build.
beforeAll(async () => {
    await buildApp();
    [app, browser] = await Promise.all([startApp(userData), launchBrowser()]);
}, 120_000);
afterAll(async () => {
    await browser.close();
    // The folder is removed last, when the app that uses it has ended.
    await app.end();
    rmSync(userData, { recursive: true });
});

/** Opens the start page and holds back the interface's code, so that only the first paint is visible. */
async function openStartPage(
    options: BrowserContextOptions = {},
    prepare: (page: Page) => Promise<unknown> = async () => {},
): Promise<Page> {
    const context = await browser.newContext(options);
    const page = await context.newPage();
    await page.route("**/assets/*.js", () => {});
    // Clocks and init scripts take effect only if they are set before the page loads.
    await prepare(page);
    // Waiting for the load event could take forever, because the scripts held back above never
    // arrive.
    await page.goto(await app.newAddress(), { waitUntil: "commit" });
    await page.locator("#root").waitFor({ state: "attached" });
    return page;
}

/**
 * A valid `themeMode` wins over `darkMode`, and "system" follows the system even if `darkMode`
 * says otherwise. Without a mode `darkMode` decides, and without an entry the system does. On a
 * dark system an unknown mode still gives dark, but an entry that can't be parsed gives light.
 */
const themeCases: [stored: string | null, system: "light" | "dark", first: "light" | "dark"][] = [
    [null, "light", "light"],
    [null, "dark", "dark"],
    ['{"state":{"themeMode":"dark"}}', "light", "dark"],
    ['{"state":{"themeMode":"light"}}', "dark", "light"],
    ['{"state":{"themeMode":"system","darkMode":false}}', "dark", "dark"],
    ['{"state":{"darkMode":true}}', "light", "dark"],
    ['{"state":{"darkMode":false}}', "dark", "light"],
    ['{"state":{"themeMode":"sepia"}}', "dark", "dark"],
    ["no JSON", "dark", "light"],
];

test("the first frame has the stored theme", async () => {
    const page = await openStartPage();
    for (const [stored, system, first] of themeCases) {
        await page.emulateMedia({ colorScheme: system });
        await page.evaluate(
            ([key, entry]) => (entry === null ? localStorage.removeItem(key!) : localStorage.setItem(key!, entry!)),
            [APP_STORE_KEY, stored],
        );
        // The entry was written into a page that had already chosen its colours, so only a new
        // load shows its effect.
        await page.reload({ waitUntil: "commit" });
        await page.locator("#root").waitFor({ state: "attached" });
        // The two points lie one above the other at the title bar's lower edge: its last row has
        // the chrome colour, and the row below has the background colour.
        const colours = await paintedColours(page, [
            [300, TITLEBAR_HEIGHT - 1],
            [300, TITLEBAR_HEIGHT],
        ]);
        expect(colours, `${stored} on a ${system} system`).toEqual([THEME_CHROME_COLORS[first], THEME_BACKGROUND_COLORS[first]]);
    }
    await page.context().close();
});

test("the logo appears after 400 ms, unless the window is ready sooner", async () => {
    for (const readySooner of [false, true]) {
        const page = await openStartPage({}, async (page) => {
            // The clock stands still before the page loads, so its timers move only with `runFor`.
            // The checks come at 300 ms and at 500 ms, on both sides of the 400 ms.
            await page.clock.install({ time: 0 });
            await page.clock.pauseAt(1000);
        });
        const splash = page.locator("#splash-screen");
        await page.clock.runFor(300);
        if (readySooner) {
            await splash.evaluate((element) => element.classList.add("hidden"));
        }
        expect(await splash.getAttribute("class")).toBe(readySooner ? "hidden" : null);
        await page.clock.runFor(200);
        expect(await splash.getAttribute("class")).toBe(readySooner ? "hidden" : "show-branded");
        await page.context().close();
    }
});

/** Returns the delays of the dots, with null for a hidden dot. */
const delaysOf = (page: Page): Promise<(number | null)[]> =>
    page
        .locator("#splash-screen-spinner")
        .evaluate((spinner) =>
            Array.from(spinner.children, (dot) =>
                dot.className === "sd si" ? null : Number.parseFloat((dot as HTMLElement).style.animationDelay),
            ),
        );

/**
 * Makes the page's random choice predictable. The script runs at the start of the next load, so a
 * page that is already open has to be reloaded.
 */
const chooseAt =
    (share: number) =>
    (page: Page): Promise<unknown> =>
        page.addInitScript((share) => {
            Math.random = () => share;
        }, share);

test("the spinner has ten patterns of 25 dots", async () => {
    const visible: number[] = [];
    const page = await openStartPage();
    for (let pattern = 0; pattern < 10; pattern++) {
        // The middle of each tenth is taken: pattern 3 gets 0.35, which is well away from 0.3 and
        // 0.4, so rounding can't lead to a neighbour.
        await chooseAt((pattern + 0.5) / 10)(page);
        await page.reload({ waitUntil: "commit" });
        await page.locator("#root").waitFor({ state: "attached" });
        const delays = await delaysOf(page);
        expect(delays).toHaveLength(25);
        // `Number` turns the null of a hidden dot into 0, which can't raise the maximum. A visible
        // dot without a delay gives NaN, and the check fails.
        expect(Math.max(...delays.map(Number))).toBe([321, 350, 350, 350, 175, 350, 350, 350, 350, 350][pattern]);
        visible.push(delays.filter((delay) => delay !== null).length);
    }
    await page.context().close();
    expect(visible).toEqual([13, 25, 16, 9, 20, 13, 25, 25, 16, 13]);
});

const timing = async (page: Page): Promise<string[]> => [
    await page.locator("#splash-branded").evaluate((element) => getComputedStyle(element).transitionDuration),
    await page.locator("#splash-branded img").evaluate((element) => getComputedStyle(element).animationDuration),
    await page
        .locator(".sd:not(.si)")
        .first()
        .evaluate((element) => getComputedStyle(element).animationDuration),
];

test("reduced motion makes every animation four times slower and stops none", async () => {
    // Both pages get the same share, because the delays of two different patterns couldn't be
    // compared below.
    const usual = await openStartPage({ reducedMotion: "no-preference" }, chooseAt(0));
    const reduced = await openStartPage({ reducedMotion: "reduce" }, chooseAt(0));
    expect([await timing(usual), await timing(reduced)]).toEqual([
        ["0.2s", "2s", "1.5s"],
        ["0s", "8s", "6s"],
    ]);
    // The delays have to grow with the duration, or the dots would run in another rhythm. Hidden
    // dots must be the same ones in both pages.
    expect(await delaysOf(reduced)).toEqual((await delaysOf(usual)).map((delay) => (delay === null ? null : delay * 4)));
    await Promise.all([usual.context().close(), reduced.context().close()]);
});
