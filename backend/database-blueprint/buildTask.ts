/*
 * Runs a blueprint build as a job, handing on its order, progress callback and abort signal, after
 * calling watchParent.
 */
import type { ClonePart } from "../database-clone/cloneTypes.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { buildDatabase, type BuildOrder } from "./buildDatabase.ts";

export default job((order: BuildOrder, send: (part: ClonePart) => Promise<void>, signal) => {
    watchParent();
    return buildDatabase(order, send, signal);
});
