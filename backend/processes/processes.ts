import { fork, type ChildProcess } from "node:child_process";
import { platform } from "node:process";
import type { Fault, OrderOf, ReportOf, TaskName } from "./tasks.ts";

export interface TaskProcess<Order> {
    order(order: Order): void;
    /** Ends the process immediately, whatever it is doing. */
    kill(): void;
    /** Settles when the process has ended, with the reason as the second half of a sentence. */
    ended: Promise<string>;
}

export interface Processes {
    start<Name extends TaskName>(task: Name, onReport: (report: ReportOf<Name>) => void): TaskProcess<OrderOf<Name>>;
    /** Keeps a spare process ready from now on, so that the next task doesn't wait for a process to start. */
    keepSpare(): void;
    /** Ends all processes. */
    end(): Promise<void>;
}

/** How long to wait before starting the next spare process (ms), so that its start doesn't slow down the task that has just begun. */
const untilSpare = 500;

const isFault = (message: unknown): message is Fault => typeof message === "object" && message !== null && "fault" in message;

/** Returns the text after "ended unexpectedly: ". */
function howItEnded(code: number | null, signal: string | null): string {
    // Windows has no signals, but uses these exit codes instead. A process that ends by itself reports its fault first.
    if (signal === "SIGKILL" || (platform === "win32" && code === 1)) {
        return "it was killed by another program or the system";
    }
    return signal === "SIGABRT" || code === 134 ? "it ran out of memory" : `it ended with ${signal ?? code}`;
}

/** `program` is the built form of `process.ts`. */
export function createProcesses(program: string): Processes {
    const running = new Set<ChildProcess>();
    let spare: ChildProcess | undefined;
    let keepsSpare = false;

    function startProcess(): ChildProcess {
        const child = fork(program, { serialization: "advanced", execArgv: [], stdio: ["ignore", "inherit", "inherit", "ipc"] });
        running.add(child);
        const gone = (): void => {
            running.delete(child);
            if (spare === child) {
                spare = undefined;
            }
        };
        child.on("exit", gone);
        child.on("error", gone);
        return child;
    }

    function prepareSpare(): void {
        if (keepsSpare) {
            spare ??= startProcess();
        }
    }

    return {
        start(task, onReport) {
            const child = spare ?? startProcess();
            spare = undefined;
            setTimeout(prepareSpare, untilSpare).unref();
            let fault: string | undefined;
            child.on("message", (message) => {
                if (isFault(message)) {
                    ({ fault } = message);
                } else {
                    onReport(message as ReportOf<typeof task>);
                }
            });
            const ended = new Promise<string>((resolve) => {
                // After "exit", a last report may still arrive.
                child.on("close", (code, signal) => resolve(fault ?? howItEnded(code, signal)));
                child.on("error", (error) => resolve(error.message));
            });
            const send = (message: unknown): void => {
                if (child.connected) {
                    // An error means that the process has just ended, which `ended` reports.
                    child.send(message as object, () => {});
                }
            };
            send(task);
            return { order: send, kill: () => void child.kill("SIGKILL"), ended };
        },
        keepSpare() {
            keepsSpare = true;
            prepareSpare();
        },
        async end() {
            keepsSpare = false;
            const ends = [...running].map(
                (child) =>
                    new Promise((resolve) => {
                        child.on("exit", resolve);
                        child.on("error", resolve);
                        child.kill("SIGKILL");
                    }),
            );
            await Promise.all(ends);
        },
    };
}
