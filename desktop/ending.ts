import { spawn } from "node:child_process";

/** In ms. */
const longestEnd = 4500;

const endingSignals = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

/** How long (ms) an exit may take. It waits for running reads and look-ups, and one on a dead network share never ends. */
const longestExit = 500;

/** Runs in a separate process, since an exit stops all threads of this one. Its input ends with this process. */
const killer = `
    process.stdin.on("end", () => process.exit()).resume();
    setTimeout(() => process.kill(${process.pid}, "SIGKILL"), ${longestExit});
`;

function exitNow(): never {
    for (const signal of endingSignals) {
        process.removeAllListeners(signal);
    }
    const { pid } = spawn(process.execPath, ["-e", killer], { stdio: ["pipe", "ignore", "ignore"], detached: true, windowsHide: true });
    if (pid === undefined) {
        process.kill(process.pid, "SIGKILL");
    }
    process.exit();
}

/**
 * Waits until the user closes the program or the system tells it to stop, then ends it cleanly: within five seconds, even if something
 * hangs, and at once when told again.
 */
export async function endWhenTold(finished: Promise<void>, end: () => Promise<void>): Promise<never> {
    await new Promise<void>((resolve) => {
        let isTold = false;
        const tell = (): void => {
            isTold = true;
            resolve();
        };
        void finished.then(tell);
        for (const signal of endingSignals) {
            process.on(signal, () => {
                if (isTold) {
                    exitNow();
                }
                tell();
            });
        }
    });
    setTimeout(() => {
        console.error(`Pelquin stopped waiting for what hadn't finished after ${longestEnd / 1000} s.`);
        exitNow();
    }, longestEnd);
    await end().catch(console.error);
    return exitNow();
}
