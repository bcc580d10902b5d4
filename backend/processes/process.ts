// The entry point of every process that the back end starts. The first message names the task, all others are for it.
import { tasks, type Fault, type Task, type TaskName } from "./tasks.ts";

// Ctrl+C in a terminal goes to every process there; the back end ends this one in good order.
for (const signal of ["SIGINT", "SIGHUP"] as const) {
    process.on(signal, () => {});
}
// An orderly exit would wait for a read of a dead network disk, perhaps for ever.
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
        ? "a value has more than 512 million characters, the most that can be held; ask for a part of it"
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
