import { setTimeout as wait } from "node:timers/promises";

/** In ms. */
const longestEnd = 5000;

const endingSignals = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

/** How long (ms) what is still read may take when everything else has ended. */
const longestRead = 500;

const isReading = (): boolean => process.getActiveResourcesInfo().some((name) => /^(FSReq|GetAddrInfoReq|GetNameInfoReq)/.test(name));

/** An orderly exit waits for reads and look-ups under way, and one of a dead network share never ends. */
function exitNow(): never {
    for (const signal of endingSignals) {
        process.removeAllListeners(signal);
    }
    if (isReading()) {
        process.kill(process.pid, "SIGKILL");
    }
    process.exit();
}

/**
 * Waits until the user is finished or the system tells the program to stop, then ends it in good order: within
 * five seconds, whatever still hangs, and at once when it is told again.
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
        console.error(`Pelquin gave up what had not ended after ${longestEnd / 1000} s.`);
        exitNow();
    }, longestEnd);
    await end().catch(console.error);
    for (const start = Date.now(); isReading() && Date.now() - start < longestRead; await wait(20)) {
        // Mostly nothing, or a file that is just being closed.
    }
    return exitNow();
}
