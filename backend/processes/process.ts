// The entry point of all processes that the back end starts. The first message contains the name of the task, and all others are for that
// task.
import { tasks, type Fault, type Task, type TaskName } from "./tasks.ts";

// Ctrl+C in a terminal reaches all processes. This one ignores it, since the back end ends it cleanly.
for (const signal of ["SIGINT", "SIGHUP"] as const) {
    process.on(signal, () => {});
}
// A normal exit would wait for reads from an unreachable network disk, perhaps for ever.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));

const report = (message: unknown): Promise<void> =>
    new Promise((resolve) => {
        if (process.connected) {
            process.send!(message, undefined, undefined, () => resolve());
        } else {
            resolve();
        }
    });

function faultOf(error: unknown): string {
    const { message, code } = error instanceof Error ? (error as NodeJS.ErrnoException) : { message: String(error) };
    return code === "ERR_STRING_TOO_LONG"
        ? "a value has more than 512 million characters, which is the limit; select a part of it"
        : message;
}

async function fail(error: unknown): Promise<void> {
    await report({ fault: faultOf(error) } satisfies Fault);
    process.exit(1);
}
process.on("uncaughtException", fail);
process.on("unhandledRejection", fail);

let waiting: unknown[] | undefined;
let take = (order: unknown): void => void waiting!.push(order);
process.on("message", async (message) => {
    if (waiting) {
        take(message);
        return;
    }
    waiting = [];
    const { default: task } = await tasks[message as TaskName]();
    take = (task as Task<unknown, unknown>)(report);
    waiting.forEach(take);
});
