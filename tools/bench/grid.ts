/*
 * Measures in a real browser how smoothly a grid of ten million rows scrolls, and how soon its
 * cells are filled after a jump. Each movement gets a new page in each of its three rounds, and
 * the page counts its own frames while the mouse wheel turns. The jumps then share one more page.
 * Medians are reported, so a single disturbed round has little effect.
 */
import type { Page } from "playwright-core";
import type { Measure } from "../bench.ts";
import { launchBrowser } from "../browserTest.ts";
import { serveGridPage } from "../gridPage.ts";

const rounds = 3;
/**
 * Sorts a copy and takes the middle: index 1 of three rounds, index 3 of seven jumps.
 */
const median = (values: number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

async function turnWheel(page: Page, x: number, y: number): Promise<void> {
    const end = performance.now() + 3000;
    while (performance.now() < end) {
        await page.mouse.wheel(x, y);
        await page.waitForTimeout(10);
    }
}

/** Rows are created in the page and arrive 5 ms after the request. */
export async function bench(): Promise<Measure[]> {
    const served = await serveGridPage();
    const browser = await launchBrowser();
    const moves: [name: string, columns: number, move: (page: Page) => Promise<void>][] = [
        ["up and down", 50, (page) => turnWheel(page, 0, 240)],
        [
            "up and down while rows arrive",
            50,
            async (page) => {
                const growing = setInterval(() => {
                    // Runs in the page, so the clock is the page's own: after 2 seconds the number
                    // is 10,200,000. It only grows, by about 5,000 per tick. The call isn't
                    // awaited, so the wheel keeps turning.
                    void page.evaluate(() => window.trial.grow(10_000_000 + Math.round(performance.now() * 100), false));
                }, 50);
                await turnWheel(page, 0, 240);
                clearInterval(growing);
            },
        ],
        ["sideways", 1000, (page) => turnWheel(page, 120, 0)],
    ];
    const measures: Measure[] = [];
    try {
        for (const [name, columns, move] of moves) {
            const rates: number[] = [];
            const longest: number[] = [];
            for (let round = 0; round < rounds; round++) {
                const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
                await page.goto(`${served.address}?rows=10000000&columns=${columns}`);
                await page.locator(".grid-cell.number").first().waitFor();
                // The wheel acts on what is under the pointer, so the pointer has to be over the
                // grid first.
                await page.mouse.move(700, 450);
                await page.waitForTimeout(500);
                await page.evaluate(() => {
                    // A function can't be returned from the page to this process, so it waits on
                    // `window` for the second call.
                    window.stopCounting = window.trial.countFrames();
                });
                await move(page);
                const frames = await page.evaluate(() => window.stopCounting());
                rates.push(frames.rate);
                longest.push(frames.longest);
                await page.close();
            }
            measures.push({ name: `scrolling ${name}`, value: median(rates), unit: "frames/s" });
            measures.push({ name: `scrolling ${name}: longest frame`, value: median(longest), unit: "ms" });
        }
        const page = await browser.newPage({ viewport: { width: 1400, height: 900 } });
        await page.goto(`${served.address}?rows=10000000&columns=50`);
        await page.locator(".grid-cell.number").first().waitFor();
        const jumps: number[] = [];
        // Neighbouring shares differ by at least 0.4, so each jump goes far from the rows shown
        // before.
        for (const share of [0.5, 0.9, 0.1, 0.7, 0.3, 0.99, 0.2]) {
            jumps.push(await page.evaluate((share) => window.trial.jump(share), share));
        }
        measures.push({ name: "from a jump to filled cells", value: median(jumps), unit: "ms" });
    } finally {
        await browser.close();
        await served.end();
    }
    return measures;
}
