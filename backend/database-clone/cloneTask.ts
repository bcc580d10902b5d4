/*
 * Runs one clone as a job and passes its progress on, after starting to watch the parent process.
 */
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { cloneDatabase } from "./cloneDatabase.ts";
import type { CloneOrder, ClonePart } from "./cloneTypes.ts";

export default job((order: CloneOrder, send: (part: ClonePart) => Promise<void>, signal) => {
    watchParent();
    return cloneDatabase(order, send, signal);
});
