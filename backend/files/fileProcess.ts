import type { Processes, TaskProcess } from "../processes/processes.ts";
import type { FileOrder, FileReport, FileWorks } from "./filesTask.ts";

/** Has the user's files worked on elsewhere. */
export interface FileProcess {
    ask<Work extends keyof FileWorks>(work: Work, ...given: Parameters<FileWorks[Work]>): Promise<Awaited<ReturnType<FileWorks[Work]>>>;
}

interface Asked {
    resolve: (answer: never) => void;
    reject: (error: Error) => void;
    silent: NodeJS.Timeout;
}

interface Worker {
    process: TaskProcess<FileOrder>;
    asked: Map<number, Asked>;
}

/** How long (ms) a disk may be silent, and how long a process without work is kept. */
const patience = 10_000;
const longestRest = 60_000;

export function createFileProcess(processes: Processes): FileProcess {
    let current: Worker | undefined;
    let lastId = 0;

    function settle({ asked }: Worker, id: number): Asked | undefined {
        const one = asked.get(id);
        clearTimeout(one?.silent);
        asked.delete(id);
        return one;
    }

    /** No new work for it: it goes when what it still has is done. */
    function retire(worker: Worker): void {
        if (current === worker) {
            current = undefined;
        }
        if (worker.asked.size === 0) {
            worker.process.kill();
        }
    }

    async function whenEnded(worker: Worker, rest: NodeJS.Timeout): Promise<void> {
        const how = await worker.process.ended;
        clearTimeout(rest);
        retire(worker);
        for (const id of worker.asked.keys()) {
            settle(worker, id)?.reject(new Error(`The process for files ended unexpectedly: ${how}.`));
        }
    }

    function start(): Worker {
        const asked: Worker["asked"] = new Map();
        const rest = setTimeout(() => retire(worker), longestRest).unref();
        const worker: Worker = {
            asked,
            process: processes.start("files", (report: FileReport) => {
                if (report === "ready") {
                    // Its own start is no silence of a disk.
                    asked.forEach(({ silent }) => silent.refresh());
                    return;
                }
                const one = settle(worker, report.id);
                if ("failure" in report) {
                    one?.reject(Object.assign(new Error(report.failure.message), report.failure));
                } else {
                    one?.resolve(report.answer as never);
                }
                rest.refresh();
                if (current !== worker) {
                    retire(worker);
                }
            }),
        };
        void whenEnded(worker, rest);
        return worker;
    }

    return {
        ask: (work, ...given) =>
            new Promise((resolve, reject) => {
                const worker = (current ??= start());
                const id = ++lastId;
                const silent = setTimeout(() => {
                    const isWrite = work === "writeText";
                    if (!isWrite) {
                        settle(worker, id);
                    }
                    // A process that writes isn't killed half-way: it goes when the disk has answered after all.
                    retire(worker);
                    const message =
                        `${String(given[0] ?? "A disk")} has not answered for ${patience / 1000} s. If it lies on a network disk, see whether that can be reached.`
                        + (isWrite ? " What was to be written may still arrive there." : "");
                    reject(Object.assign(new Error(message), { code: "ETIMEDOUT" }));
                }, patience);
                worker.asked.set(id, { resolve, reject, silent });
                worker.process.order({ id, work, given });
            }),
    };
}
