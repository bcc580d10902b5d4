import { spawn } from "node:child_process";
import { basename, join } from "node:path";
import { readLastStart } from "../desktop/lastStart.ts";
import { showRunningProgram } from "../desktop/runningProgram.ts";
import { buildApp } from "./setup.mjs";

export interface RunningApp {
    /** Opens the window in any browser, once. */
    address: string;
    pid: number;
    /** Another one, as a second start has it told. */
    newAddress: () => Promise<string>;
    /** Tells the back end to stop and waits for it; SIGKILL takes it down in the middle of its work. */
    end: (signal?: NodeJS.Signals) => Promise<number | null>;
}

/** Starts the app, built as its sources say, without a window of its own. */
export async function startApp(userData: string): Promise<RunningApp> {
    const built = await buildApp();
    const child = spawn(process.execPath, [join(built, "backend/main.js"), "--no-window"], {
        // What it writes among the user's own files goes with the data of the test, and nothing reaches the user's keyring.
        env: { ...process.env, PELQUIN_DATA: userData, HOME: userData, DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" },
        stdio: ["ignore", "pipe", "inherit"],
    });
    const exited = new Promise<number | null>((resolve) => {
        child.on("exit", resolve);
    });
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text: string) => {
        output += text;
    });
    /** The next one that it tells. */
    const toldAddress = (): Promise<string> =>
        new Promise((resolve, reject) => {
            const look = (): void => {
                const [found] = /http:\S+(?=\n)/.exec(output) ?? [];
                if (found) {
                    child.stdout.off("data", look);
                    output = "";
                    resolve(found);
                }
            };
            child.stdout.on("data", look);
            void exited.then((code) => reject(new Error(`Pelquin ended with ${code}: ${output}`)));
        });
    const address = await toldAddress();
    return {
        address,
        pid: child.pid!,
        async newAddress() {
            const told = toldAddress();
            await showRunningProgram(readLastStart(userData)!, basename(built));
            return told;
        },
        end: (signal = "SIGTERM") => {
            child.kill(signal);
            return exited;
        },
    };
}
