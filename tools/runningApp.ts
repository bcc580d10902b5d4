import { spawn } from "node:child_process";
import { basename, join } from "node:path";
import { readLastStart } from "../desktop/lastStart.ts";
import { showRunningProgram } from "../desktop/runningProgram.ts";
import { buildApp } from "./setup.mjs";

export interface RunningApp {
    /** Opens the window in any browser, but only once. */
    address: string;
    pid: number;
    /** Returns another address, as a second start of the app does. */
    newAddress: () => Promise<string>;
    /** Asks the back end to stop and waits for it. SIGKILL ends it in the middle of its work. */
    end: (signal?: NodeJS.Signals) => Promise<number | null>;
}

/** Builds the app from the current sources and starts it without a window. */
export async function startApp(userData: string): Promise<RunningApp> {
    const built = await buildApp();
    const child = spawn(process.execPath, [join(built, "backend/main.js"), "--no-window"], {
        // Files in the user's home folder are removed with the test's data, and the user's keyring isn't used.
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
    /** The next address that the app prints. */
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
