/*
 * Carries out one import as a job. The plan serves both halves: `openRowSource` reads the file by
 * it, and its columns tell `runImport` what to write, while progress goes back through `send`.
 */
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { runImport } from "./importRunner.ts";
import type { FilePlan, ImportOptions, ImportProgress, ImportTarget } from "./importTypes.ts";
import { openRowSource } from "./rowSource.ts";

export interface ImportOrder {
    target: ImportTarget;
    plan: FilePlan;
    options: ImportOptions;
}

/** Reads a file and writes its rows into a table. */
export default job(({ target, plan, options }: ImportOrder, send: (progress: ImportProgress) => Promise<void>, signal) => {
    watchParent();
    return runImport(target, plan.columns, openRowSource(plan), options, send, signal);
});
