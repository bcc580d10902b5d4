/*
 * Simulates a long working day in one browser window and reports whether the app gets slower or
 * larger. It starts a PostgreSQL server, prepares user data that knows it, and drives the app
 * through a simulated user. A seeded plan of actions is played in sections, and its first section
 * is repeated at the end, so early and late times belong to the same work. Between sections all
 * extra tabs are closed before figures are taken, so that what remains is growth and not open
 * work.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Client } from "pg";
import type { Measure } from "../bench.ts";
import { launchBrowser } from "../browserTest.ts";
import { startPostgresql } from "../postgresql.ts";
import { startApp } from "../runningApp.ts";
import { act, plannedDay } from "./day/actions.ts";
import { figuresOf, units, workOf, type Figures } from "./day/figures.ts";
import { randomNumbers, User } from "./day/user.ts";

/**
 * Both the plan and the user's choices start from this number, which makes the runs repeatable.
 */
const seed = 7;
const actions = 1000;
/** This many actions run at the beginning and again at the end. */
const compared = 100;
const rounds = 9;

/**
 * Sorts a copy, so the caller's list keeps its order. Nine values give index 4, the fifth; an even
 * count gives the upper of the middle two. The list must not be empty.
 */
const median = (values: number[]): number => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;

async function fillServer(port: number): Promise<void> {
    const client = new Client({ host: "127.0.0.1", port, user: "postgres", database: "postgres" });
    await client.connect();
    // Categories are filled first because items refer to them. 1 + g % 40 stays between 1 and 40:
    // item 39 gets category 40 and item 40 gets category 1.
    await client.query(`
        create table pg_category(id int primary key, name text not null);
        insert into pg_category select g, 'Category ' || g from generate_series(1, 40) g;
        create table pg_item(id int primary key, name text not null, category int references pg_category, price numeric(10, 2), note text);
        insert into pg_item select g, 'Item ' || g, 1 + g % 40, g / 4.0, null from generate_series(1, 3000) g;`);
    await client.end();
}

/** Creates the user data of someone who has a server and the sample shop, which the first start creates. */
async function prepare(userData: string, port: number): Promise<void> {
    const file = join(userData, "connections.json");
    const first = await startApp(userData);
    while (!existsSync(file)) {
        await wait(100);
    }
    // The app has to end before the file is edited, so that this first run can't write over the
    // added server.
    await first.end();
    const server = {
        id: "ledger",
        engine: "pgsql",
        name: "Ledger",
        host: "127.0.0.1",
        port,
        user: "postgres",
        database: "postgres",
        tls: "off",
    };
    writeFileSync(file, JSON.stringify([...(JSON.parse(readFileSync(file, "utf8")) as unknown[]), server]));
}

/** Times run from the key or click until the result is visible. */
async function fixedActions(user: User, [script, other]: string[]): Promise<Map<string, number>> {
    const times = new Map<string, number[]>();
    // Adds to the list for that name, so each step collects one time per round. Inside this
    // function it hides the measure function declared further down.
    const measure = async (name: string, action: () => Promise<unknown>): Promise<void> => {
        const since = performance.now();
        await action();
        times.set(name, [...(times.get(name) ?? []), performance.now() - since]);
    };
    for (let round = 0; round < rounds; round++) {
        // Leaves the script tab first, untimed, so that the next step really has to switch.
        await user.goTo(other!);
        await measure("switching to another tab", () => user.goTo(script!));
        await user.shown(".code-editor").first().click();
        await user.press("Control+A", "Delete");
        // A new number in each round keeps a result of an earlier round from being taken for the
        // new one.
        const number = user.newNumber();
        await user.page.keyboard.type(`select ${number}`);
        // With 52 as the number, the key makes it 520, a text that can't be in the editor until
        // the key has been handled.
        await measure("typing a key", async () => {
            await user.press("0");
            await user.shown(".view-line").getByText(`${number}0`).waitFor();
        });
        await user.press("Escape");
        await measure("running a query", async () => {
            await user.press("F5");
            await user.shown('[role="gridcell"]').getByText(`${number}0`, { exact: true }).first().waitFor();
        });
        await measure("opening the list of commands", async () => {
            await user.press("F1");
            await user.page.locator(".finder").waitFor();
        });
        await user.press("Escape");
        // The list must be gone before the next round, or waiting for it would succeed at once.
        await user.page.locator(".finder").waitFor({ state: "detached" });
        await measure("opening a table", () => user.openTable("pg_category"));
        // Closes the table just opened, so that the next round opens it afresh.
        await user.closeTab(await user.idInFront());
    }
    return new Map([...times].map(([name, values]) => [name, median(values)]));
}

async function closeOthers(user: User, kept: string[]): Promise<void> {
    // The ids are gathered into a list first, so closing tabs can't disturb the loop over the map.
    for (const id of [...user.tabs.keys()].filter((id) => !kept.includes(id))) {
        await user.closeTab(id);
    }
}

const measure = (name: string, unit: string, value: number, before: number | undefined, than = "the first time"): Measure => ({
    name,
    unit,
    value,
    before,
    than,
});

/** Someone works in one window all day. It should stay as fast and as small as it was in the morning. */
export async function bench(): Promise<Measure[]> {
    const [userData, serverFolder] = ["data", "server"].map((name) => mkdtempSync(join(tmpdir(), `pelquin-${name}-`)));
    const server = (await startPostgresql(serverFolder!))!;
    await fillServer(server.port);
    await prepare(userData!, server.port);
    const [app, browser] = await Promise.all([startApp(userData!), launchBrowser()]);
    try {
        const page = await (await browser.newContext({ viewport: { width: 1440, height: 900 } })).newPage();
        const complaints: string[] = [];
        page.on("pageerror", (error) => complaints.push(String(error)));
        // Errors are only collected here. They make the whole run fail after the last measurement,
        // before any result is returned.
        page.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
        await page.goto(app.address);
        await page.locator("#splash-screen.hidden").waitFor({ state: "attached" });
        const devTools = await page.context().newCDPSession(page);
        // Thread ticks count the CPU time a thread uses and not the time that passes, so waiting
        // for the server isn't counted as work.
        await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
        const user = new User(page, randomNumbers(seed));
        await user.begin();
        // The tabs open at this point are never closed by closeOthers. The first two serve as
        // script and other tab in fixedActions.
        const kept = [...user.tabs.keys()];

        let done = 0;
        const play = async (names: string[]): Promise<void> => {
            for (const name of names) {
                // Counts on through all sections, the repeated one included, so an error names the
                // position in the whole day.
                done++;
                await act(user, name).catch((error: Error) => {
                    throw new Error(`Action ${done}, ${name}: ${error.message}`, { cause: error });
                });
            }
        };
        // The plan has 900 actions: 100 compared, 400 up to the half and 400 after it. Playing the
        // first 100 again brings the total to 1000.
        const day = plannedDay(actions - compared, randomNumbers(seed));
        /** Runs the same actions each time, in the same two tabs. Times are in seconds. */
        const playCompared = async (): Promise<Record<"time" | "work", number>> => {
            // Starting the random numbers anew makes the user choose the same things in both runs;
            // without it the times would belong to different work.
            user.random = randomNumbers(seed);
            const [since, before] = [performance.now(), await workOf(devTools)];
            await play(day.slice(0, compared));
            return { time: (performance.now() - since) / 1000, work: (await workOf(devTools)) - before };
        };
        const atRest = async (): Promise<Figures> => {
            await closeOthers(user, kept);
            return figuresOf(devTools, app.pid);
        };

        const timesAtFirst = await fixedActions(user, kept);
        const first = await playCompared();
        const early = await atRest();
        await play(day.slice(compared, actions / 2));
        const half = await atRest();
        await play(day.slice(actions / 2));
        // The repeated actions must start with the same tabs as the first time, so whatever the
        // day left open is closed before the clock starts.
        await closeOthers(user, kept);
        const last = await playCompared();
        const late = await atRest();
        const timesAtLast = await fixedActions(user, kept);
        if (complaints.length > 0) {
            throw new Error(`The window logged errors: ${complaints.join("\n")}`);
        }

        return [
            measure(`the first ${compared} actions again, after ${actions - compared}`, "s", last.time, first.time),
            measure("  CPU time of the window in this", "s", last.work, first.work),
            ...[...timesAtLast].map(([name, ms]) => measure(`${name} (median of ${rounds})`, "ms", ms, timesAtFirst.get(name))),
            ...Object.entries(units).flatMap(([key, [name, unit]]) => {
                // Each figure is compared with the previous stop: after 500 actions with after
                // 100, and after 1000 with after 500. Growth that levels off can thus be told from
                // growth that goes on.
                const figure = key as keyof Figures;
                return [
                    measure(`${name} after ${actions / 2}`, unit, half[figure], early[figure], `the value after ${compared}`),
                    measure(`  after ${actions}`, unit, late[figure], half[figure], `the value after ${actions / 2}`),
                ];
            }),
        ];
    } finally {
        await browser.close();
        await app.end();
        // The listeners go first, so that none of them reacts to this intended kill.
        server.process.removeAllListeners("exit");
        server.process.kill("SIGKILL");
        [userData, serverFolder].forEach((folder) => rmSync(folder!, { recursive: true, force: true }));
    }
}
