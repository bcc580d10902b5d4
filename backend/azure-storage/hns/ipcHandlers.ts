/*
 * Answers requests about access lists, asking for the account's port whenever one is needed.
 * Single reads and saves await that port directly, while background changes go through one shared
 * set of runs, which the handlers for starting, watching, cancelling and forgetting all use.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import { watchState } from "../../watchState.ts";
import { createAclRecursiveHandler, checkAclChange } from "./acl/aclStart.ts";
import { runRetry } from "./acl/aclRetryItem.ts";
import { createAclRuns } from "./acl/aclRuns.ts";
import { runAclSteps } from "./acl/aclRun.ts";
import { dataLakeOf, isDataLake } from "./dataLakes.ts";
import { createHnsAclOps } from "./hnsAclOps.ts";
import type { LakeRequests } from "./requests.ts";

export { S8_CHANNELS } from "./requests.ts";

export function createS8Handlers({ clients }: Pick<StorageTools, "clients">): Handlers<LakeRequests> {
    const portOf = (account: string) => dataLakeOf(clients, account);
    // The presence of failed paths decides between a retry and a full change. An empty array also
    // counts as a retry, since only undefined is falsy here.
    const runs = createAclRuns(async (change, failed, signal, onProgress) => {
        const { holder, folder, steps } = change;
        const port = await portOf(holder.account);
        return failed
            ? runRetry(port, change, failed, signal, onProgress)
            : runAclSteps(port, holder.name, [folder], steps, signal, onProgress);
    });
    return {
        isDataLake: (holder) => isDataLake(clients, holder),
        readAccess: async ({ account, name }, path) => createHnsAclOps(await portOf(account)).read(name, path),
        saveAccess: async ({ account, name }, path, read, wanted) => createHnsAclOps(await portOf(account)).save(name, path, read, wanted),
        changeBelow: createAclRecursiveHandler(portOf),
        startBelow(change, failed) {
            // Comes before the start, so that a change for which this throws never becomes a run.
            checkAclChange(change);
            return runs.start(change, failed);
        },
        watchBelow: watchState(runs.list, runs.onChange),
        cancelBelow: runs.cancel,
        forgetBelow: runs.forget,
    };
}
