import { spawn } from "node:child_process";
import { join } from "node:path";
import { buildApp } from "./setup.mjs";

export interface RunningApp {
    /** Opens the window in any browser. */
    address: string;
    /** Tells the back end to stop and waits for it; SIGKILL takes it down in the middle of its work. */
    end: (signal?: NodeJS.Signals) => Promise<number | null>;
}

/** Starts the app, built as its sources say, without a window of its own. */
export async function startApp(userData: string): Promise<RunningApp> {
    const child = spawn(process.execPath, [join(await buildApp(), "backend/main.js"), "--no-window"], {
        // What it writes among the user's own files goes with the data of the test, and nothing reaches the user's keyring.
        env: { ...process.env, PELQUIN_DATA: userData, HOME: userData, DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" },
        stdio: ["ignore", "pipe", "inherit"],
    });
    const exited = new Promise<number | null>((resolve) => {
        child.on("exit", resolve);
    });
    const address = await new Promise<string>((resolve, reject) => {
        let output = "";
        child.stdout.setEncoding("utf8").on("data", (text: string) => {
            output += text;
            const [found] = /http:\S+(?=\n)/.exec(output) ?? [];
            if (found) {
                resolve(found);
            }
        });
        void exited.then((code) => reject(new Error(`Pelquin ended with ${code}: ${output}`)));
    });
    return {
        address,
        end: (signal = "SIGTERM") => {
            child.kill(signal);
            return exited;
        },
    };
}
