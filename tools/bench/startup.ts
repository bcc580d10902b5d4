/*
 * Measures how long Pelquin takes from its start until the script accepts keys. Each run starts
 * the back end, opens the window in a persistent browser profile and reads the performance marks
 * that the page has set. The runs share one temporary folder, and the times collected under each
 * name are reduced to their median at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { findBrowser } from "../../desktop/browser.ts";
import type { Measure } from "../bench.ts";
import { startApp } from "../runningApp.ts";
import { buildApp } from "../setup.mjs";

const runs = 7;

/** The marks that the window sets, and what they mean. */
const steps = {
    "first-paint": "first frame, in the right theme",
    interface: "the interface's code is running",
    workspace: "the saved workspace has arrived",
    editor: "the code editor is there",
    ready: "the script accepts keys",
};

/**
 * Sorts a copy, so the caller's list keeps its order. With seven values this is the one at index
 * 3.
 */
const median = (values: number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** Starts the back end and opens its window in a browser that has been used before, as on every day except the first. */
export async function bench(): Promise<Measure[]> {
    await buildApp();
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const times = new Map<string, number[]>();
    const note = (name: string, ms: number): void => {
        // A map keeps the order in which names were first added, so the results are listed in the
        // order of the steps.
        times.set(name, [...(times.get(name) ?? []), ms]);
    };
    try {
        for (let run = 0; run < runs; run++) {
            const begin = performance.now();
            // Data and profile stay in place between the runs. Only the first run finds them
            // empty, and the median keeps it from deciding the result.
            const app = await startApp(join(folder, "data"));
            note("the back end answers", performance.now() - begin);
            const context = await chromium.launchPersistentContext(join(folder, "profile"), { executablePath: findBrowser()! });
            const page = context.pages()[0]!;
            await page.goto(app.address);
            // The marks are read only after this one, and all the others in `steps` must be set by
            // then, since a mark that is absent would have no time.
            await page.waitForFunction(() => performance.getEntriesByName("ready").length > 0);
            const marks = await page.evaluate(() =>
                performance.getEntries().map(({ name, startTime }): [string, number] => [name, startTime]),
            );
            for (const [mark, step] of Object.entries(steps)) {
                note(`window: ${step}`, new Map(marks).get(mark)!);
            }
            // Closed before the next run, because Chromium doesn't let two instances share a
            // profile.
            await context.close();
            await app.end();
        }
    } finally {
        rmSync(folder, { recursive: true, force: true });
    }
    return [...times].map(([name, values]) => ({ name: `${name} (median of ${runs} starts)`, value: median(values), unit: "ms" }));
}
