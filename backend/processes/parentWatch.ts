import { Worker } from "node:worker_threads";

/** Ends this process if the back end has died. Usually the closed channel does that, but not during a native call. */
export function watchParent(): void {
    const watch = `
        const parent = process.ppid;
        setInterval(() => {
            try {
                process.kill(parent, 0);
            } catch {
                process.kill(process.pid, "SIGKILL");
            }
            if (process.ppid !== parent) {
                process.kill(process.pid, "SIGKILL");
            }
        }, 500);`;
    new Worker(watch, { eval: true, execArgv: [], resourceLimits: { maxOldGenerationSizeMb: 8 } }).unref();
}
