import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { chromium, type Browser } from "playwright-core";
import { build, type Rolldown } from "vite";
import { findBrowser } from "../../desktop/browser.ts";
import type { DialectId } from "../../grammars/dialects.ts";
import type { Measure } from "../bench.ts";
import { root, run } from "../setup.mjs";

const ids: DialectId[] = ["tsql", "plsql", "plpgsql", "mysql"];

const turns = 3;

/** The commit of the last release. Each release updates it. */
const releaseFile = join(import.meta.dirname, "lastRelease.txt");

/**
 * The sources of the last release with their own packages and parsers, created for the first measurement. Undefined if the commit isn't
 * available.
 */
async function lastRelease(): Promise<string | undefined> {
    const commit = readFileSync(releaseFile, "utf8").trim();
    const folder = join(root, ".setup", `release-${commit}`);
    if (!existsSync(folder)) {
        mkdirSync(join(root, ".setup"), { recursive: true });
        const fresh = mkdtempSync(join(root, ".setup", "release-"));
        try {
            const archive = execFileSync("git", ["archive", commit], {
                cwd: root,
                maxBuffer: Infinity,
                stdio: ["ignore", "pipe", "ignore"],
            });
            execFileSync("tar", ["-x", "-C", fresh], { input: archive });
            await run(process.execPath, ["tools/setup.mjs"], { cwd: fresh });
            renameSync(fresh, folder);
        } catch {
            rmSync(fresh, { recursive: true, force: true });
            return undefined;
        }
    }
    return folder;
}

/** Bundles the parsers of the given sources as the app ships them, together with the code that times them. */
async function bundle(sources: string): Promise<string> {
    const entry = "virtual:parsers";
    const code = `import { dialects } from ${JSON.stringify(join(sources, "grammars/dialects.ts"))};
import { timeParsers } from ${JSON.stringify(join(import.meta.dirname, "scripts/inBrowser.ts"))};
globalThis.timeParsers = (id) => timeParsers(dialects, id);`;
    const { output } = (await build({
        configFile: false,
        logLevel: "error",
        plugins: [{ name: "parsers", resolveId: (id) => (id === entry ? id : undefined), load: (id) => (id === entry ? code : undefined) }],
        build: { write: false, target: "chrome120", rolldownOptions: { input: entry, output: { format: "iife" } } },
    })) as Rolldown.RolldownOutput;
    return output[0].code;
}

async function timesOf(browser: Browser, code: string, id: DialectId): Promise<Record<string, number>> {
    const page = await browser.newPage();
    await page.addScriptTag({ content: code });
    const times = await page.evaluate(
        (dialect) => (globalThis as unknown as { timeParsers: (id: string) => Promise<Record<string, number>> }).timeParsers(dialect),
        id,
    );
    await page.close();
    return times;
}

/** Alternates between the two, since a busy machine slows down one at a time. */
async function timesOfBoth(browser: Browser, codes: readonly string[], id: DialectId): Promise<Record<string, number>[]> {
    const best = codes.map((): Record<string, number> => ({}));
    for (let turn = 0; turn < turns; turn++) {
        for (const [index, code] of codes.entries()) {
            for (const [name, time] of Object.entries(await timesOf(browser, code, id))) {
                best[index]![name] = Math.min(best[index]![name] ?? Infinity, time);
            }
        }
    }
    return best;
}

/** Times the parsers in the browser, where they run, and compares them with those of the last release. */
export async function bench(): Promise<Measure[]> {
    const release = await lastRelease();
    const today = await bundle(root);
    const before = release && (await bundle(release));
    const browser = await chromium.launch({ executablePath: findBrowser()! });
    try {
        const measures: Measure[] = [];
        for (const id of ids) {
            const [now, old] = await timesOfBoth(browser, before ? [today, before] : [today], id);
            for (const [name, value] of Object.entries(now!)) {
                measures.push({ name: `${id}, ${name}`, value, unit: "ms", before: old?.[name] });
            }
        }
        return measures;
    } finally {
        await browser.close();
    }
}
