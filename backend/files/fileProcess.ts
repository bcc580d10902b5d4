import { createAnsweringProcess, type AskProcess } from "../processes/answeringProcess.ts";
import type { Processes } from "../processes/processes.ts";
import type { FileWorks } from "./filesTask.ts";

/** Has the user's files worked on elsewhere. */
export interface FileProcess {
    ask: AskProcess<FileWorks>;
}

/** How long (ms) a disk may be silent, and how long a process without work is kept. */
const patience = 10_000;
const longestRest = 60_000;

function silence(work: keyof FileWorks, [path = "A disk"]: unknown[]): Error {
    const message =
        `${String(path)} has not answered for ${patience / 1000} s. If it is on a network drive, check whether that can be reached.`
        + (work === "writeText" ? " What was to be written may still arrive there." : "");
    return Object.assign(new Error(message), { code: "ETIMEDOUT" });
}

export const createFileProcess = (processes: Processes): FileProcess => ({
    ask: createAnsweringProcess<FileWorks>(processes, "files", { patience, longestRest, silence, finishes: "writeText" }),
});
