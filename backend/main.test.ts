/*
 * Runs the built app as a real child process without a window and judges it by its output, exit
 * code and reaction to signals. `start` launches an instance for a given data folder and returns
 * promises for its address and its end, and a test waits for the address before it interferes with
 * a running instance. The data folders share one temporary parent but have different names,
 * because the tests run at the same time and an instance claims its folder for itself.
 */
import { execFileSync, spawn, type ChildProcess } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { connectToApp } from "../tools/backendTest.ts";
import { buildApp } from "../tools/setup.mjs";
import { onWindows } from "../tools/systems.ts";
import { WORKSPACE_CHANNELS, type WorkspaceRequests } from "./workspace/requests.ts";

/**
 * Set by `beforeAll`, so `start` can only be called from within a test.
 */
let builtApp: string;
beforeAll(async () => {
    builtApp = await buildApp();
}, 120_000);

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const apps: ChildProcess[] = [];
// The processes go first, as they could still write to the folder. SIGKILL also ends a suspended
// process, and killing one that has already ended does no harm.
afterAll(() => {
    apps.forEach((app) => app.kill("SIGKILL"));
    rmSync(folder, { recursive: true });
});

interface App {
    process: ChildProcess;
    output: () => string;
    /** Settles when the app has opened. */
    address: Promise<string>;
    /**
     * The code is null if a signal ended the process. The output combines both streams.
     */
    ended: Promise<{ code: number | null; output: string }>;
}

function start(userData: string): App {
    const child = spawn(process.execPath, [join(builtApp, "backend/main.js"), "--no-window"], {
        env: { ...process.env, PELQUIN_DATA: userData },
        stdio: ["ignore", "pipe", "pipe"],
    });
    apps.push(child);
    let output = "";
    const address = new Promise<string>((resolve) => {
        for (const stream of [child.stdout, child.stderr]) {
            stream.setEncoding("utf8").on("data", (text: string) => {
                output += text;
                // Searches everything received so far, since a line can arrive in several pieces.
                // Later matches have no effect, because a promise resolves only once.
                const [found] = /(?<=^Pelquin is at )\S+/m.exec(output) ?? [];
                if (found) {
                    resolve(found);
                }
            });
        }
    });
    const ended = new Promise<{ code: number | null; output: string }>((resolve) => {
        // Unlike "exit", "close" comes after both streams have ended, so the output is complete.
        child.on("close", (code) => resolve({ code, output }));
    });
    return { process: child, output: () => output, address, ended };
}

/** Requests a file that the disk never returns. */
async function readDeadFile(userData: string, app: App): Promise<void> {
    const window = await connectToApp(await app.address);
    const workspace = window.client<WorkspaceRequests>(WORKSPACE_CHANNELS);
    await workspace.load();
    // Opening a named pipe for reading blocks until someone opens it for writing, which nobody
    // does here.
    execFileSync("mkfifo", [join(userData, "workspace/texts/dead.txt")]);
    // Not awaited, as no answer is expected. The empty handler absorbs the rejection if the
    // connection breaks when the app ends.
    workspace.readText("dead").catch(() => {});
    // Sent after the read, so that the signals follow only when the app has answered a later
    // request.
    await workspace.load();
}

// These tests mostly wait, so they run in parallel.
describe.concurrent("a start", () => {
    test("next to a suspended instance writes nothing and explains what to do", async ({ skip }) => {
        skip(onWindows, "Windows stops no process in its tracks");
        const userData = join(folder, "stopped");
        const first = start(userData);
        await first.address;
        // The suspended process still exists and holds the folder, but can't answer.
        first.process.kill("SIGSTOP");
        const second = await start(userData).ended;
        expect(second.code).toBe(1);
        expect(second.output).toBe(
            `Pelquin is running already (process ${first.process.pid}), but has not answered for 3 s.\n`
                + `It may be busy: start again in a moment. If it stays silent, end process ${first.process.pid} and start again.\n`,
        );
        first.process.kill("SIGKILL");
        // What the killed instance left in the folder must not block the next start.
        await start(userData).address;
    });

    test("that can't use its data folder explains why in two lines", async () => {
        const file = join(folder, "file");
        writeFileSync(file, "");
        const { code, output } = await start(file).ended;
        expect([code, output]).toEqual([
            1,
            `Pelquin keeps your scripts and settings in ${file}, but that is a file.\n`
                + "Change that, or name another folder in the environment variable PELQUIN_DATA.\n",
        ]);
    });

    test("ends within five seconds whatever hangs, and immediately when told twice", async ({ skip }) => {
        skip(onWindows, "Windows has no file that never answers, and no signals");
        const [once, twice] = ["once", "twice"].map((name) => {
            mkdirSync(join(folder, name));
            return start(join(folder, name));
        });
        await Promise.all([readDeadFile(join(folder, "once"), once!), readDeadFile(join(folder, "twice"), twice!)]);
        const ends: string[] = [];
        void once!.ended.then(() => ends.push("once"));
        void twice!.ended.then(() => ends.push("twice"));
        once!.process.kill("SIGTERM");
        // Two signals in quick succession count as one if the first hasn't been handled yet.
        const telling = setInterval(() => twice!.process.kill("SIGTERM"), 200);
        await Promise.all([once!.ended, twice!.ended]);
        clearInterval(telling);
        // The second signal cuts the wait short, whereas the instance that was told once first
        // waits for the read that hangs.
        expect(ends).toEqual(["twice", "once"]);
        await start(join(folder, "once")).address;
    });
});
