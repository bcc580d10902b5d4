import { createAnsweringProcess, type AskProcess } from "../processes/answeringProcess.ts";
import type { Processes } from "../processes/processes.ts";
import type { FileWorks } from "./filesTask.ts";

/** Runs tasks with the user's files in another process. */
export interface FileProcess {
    ask: AskProcess<FileWorks>;
}

/** How long a disk may take to answer, and how long an idle process is kept (ms). */
const patience = 10_000;
const longestRest = 60_000;

function silence(work: keyof FileWorks, [path = "A disk"]: unknown[]): Error {
    const message =
        `${String(path)} has not answered for ${patience / 1000} s. If it is on a network drive, check whether the drive can be reached.`
        + (work === "writeText" ? " The text may still be written later." : "");
    return Object.assign(new Error(message), { code: "ETIMEDOUT" });
}

export const createFileProcess = (processes: Processes): FileProcess => ({
    ask: createAnsweringProcess<FileWorks>(processes, "files", { patience, longestRest, silence, finishes: "writeText" }),
});
