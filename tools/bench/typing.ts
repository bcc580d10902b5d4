/*
 * Measures how long a typed character takes to appear in the editor when the script is long. A
 * generated T-SQL script is pasted, the cursor goes to its middle, and a query is typed there key
 * by key. A listener inside the page collects the times in a global array, which is read back
 * after the last key. The results are the median and the time that the slowest twentieth reaches.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { Measure } from "../bench.ts";
import { launchBrowser } from "../browserTest.ts";
import { startApp } from "../runningApp.ts";
import { repeat } from "./scripts/dialectScripts.ts";
import { scripts } from "./scripts/inBrowser.ts";

const lines = 3_000;
const typed = "\nSELECT c.Name, SUM(o.Total) FROM dbo.Orders1 o JOIN dbo.Customers2 c ON c.Id = o.ParentId GROUP BY c.Name;";
/** Time between two keys in ms, for someone who types fast. */
const pause = 100;

/**
 * The value at a given part of the sorted list, 0 being the smallest and 1 the largest. Of 101
 * values, 0.95 takes the one at index 95.
 */
const at = (values: number[], part: number): number => values.toSorted((a, b) => a - b)[Math.floor((values.length - 1) * part)]!;

/** From each key press until the window has painted a frame with it, in ms. */
async function typingTimes(page: Page): Promise<number[]> {
    // That many statements have at least that many lines, so cutting always leaves exactly 3,000.
    // The last statement may end in the middle.
    const script = repeat(lines, scripts.tsql.statement, "\n\n").split("\n").slice(0, lines).join("\n");
    // Pasting avoids typing the whole script. It needs the clipboard permissions that `bench`
    // gives the context.
    await page.evaluate((text) => navigator.clipboard.writeText(text), script);
    await page.keyboard.press("Control+V");
    // The paste is complete when the cursor's position shows the last line, whose number may be
    // written with or without a thousands separator.
    await page
        .getByText(`Line ${lines.toLocaleString("en")},`)
        .or(page.getByText(`Line ${lines},`))
        .waitFor();
    // Goes to the middle of the script.
    await page.keyboard.press("Control+G");
    await page.keyboard.type(String(lines / 2));
    await page.keyboard.press("Enter");
    await page.keyboard.press("End");
    // Gives the work that the paste and the jump have set off time to settle, so that it doesn't
    // slow the first keys.
    await page.waitForTimeout(3_000);
    await page.evaluate(() => {
        const times: number[] = [];
        Object.assign(globalThis, { keyTimes: times });
        const painted = new MessageChannel();
        // Key presses whose frame is still to come, oldest first. Each message takes one off the
        // front, so a slow frame doesn't mix up the times of several keys.
        const waiting: number[] = [];
        painted.port1.addEventListener("message", () => times.push(performance.now() - waiting.shift()!));
        painted.port1.start();
        // Listens in the capture phase, so the key is noted before the editor handles it and even
        // if the editor stops the event.
        window.addEventListener(
            "keydown",
            ({ timeStamp }) => {
                waiting.push(timeStamp);
                // An animation frame callback runs before the frame is painted. The message sent
                // from it is handled as a task of its own afterwards, so the time includes the
                // painting.
                requestAnimationFrame(() => painted.port2.postMessage(null));
            },
            true,
        );
    });
    for (const key of typed) {
        await page.keyboard.press(key === "\n" ? "Enter" : key);
        // Besides imitating a typist, this leaves the last key time to be painted before the times
        // are read.
        await page.waitForTimeout(pause);
    }
    return page.evaluate(() => (globalThis as unknown as { keyTimes: number[] }).keyTimes);
}

export async function bench(): Promise<Measure[]> {
    const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
    // The app starts with an empty list of connections.
    writeFileSync(join(userData, "connections.json"), "[]");
    const [app, browser] = await Promise.all([startApp(userData), launchBrowser()]);
    try {
        const context = await browser.newContext({ permissions: ["clipboard-read", "clipboard-write"] });
        const page = await context.newPage();
        await page.goto(app.address);
        await page.waitForFunction(() => performance.getEntriesByName("ready").length > 0);
        const times = await typingTimes(page);
        return [
            { name: `a key in ${lines} lines (median of ${times.length})`, value: at(times, 0.5), unit: "ms" },
            { name: "the slowest twentieth takes at least", value: at(times, 0.95), unit: "ms" },
        ];
    } finally {
        // The browser closes before the back end it talks to, and the folder goes when neither
        // needs it any more.
        await browser.close();
        await app.end();
        rmSync(userData, { recursive: true, force: true });
    }
}
