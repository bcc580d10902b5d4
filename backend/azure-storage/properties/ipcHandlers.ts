/*
 * Connects the window's property requests to the storage clients. Summaries, container facts and
 * access lists are read or written directly, with a client fetched for each request. Changes go
 * through one shared set of runs: starting one returns an id, and cancelling, retrying and
 * forgetting work on runs in that same set.
 */
import type { Handlers } from "../../../desktop/requests.ts";
import { watchState } from "../../watchState.ts";
import type { StorageTools } from "../storageAreas.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { saveAcl } from "./aclSaving.ts";
import { createChangeRuns } from "./changeRuns.ts";
import { chosenFiles } from "./chosenFiles.ts";
import { containerFacts } from "./containerFacts.ts";
import { changesProblem } from "./propertyRules.ts";
import type { PropertyRequests } from "./requests.ts";
import { accessPolicies, createSdkPropertiesPort } from "./sdkPropertiesPort.ts";
import { addToSummary, emptySummary } from "./summary.ts";

export function createPropertiesHandlers({ clients }: StorageTools): Handlers<PropertyRequests> {
    const containerOf = async (account: string, container: string) => (await clients.blob(account)).getContainerClient(container);
    const portOf = async (account: string, container: string) => createSdkPropertiesPort(await containerOf(account, container));
    // Runs get the function instead of a port, because each run names its own account and
    // container.
    const runs = createChangeRuns(portOf);
    return {
        summarize: {
            async lasting({ signal, send }, { account, container, paths }) {
                // One summary object grows with each group of files and is sent after each, so the
                // totals sent are cumulative and not differences.
                const summary = emptySummary();
                for await (const { files, gone } of chosenFiles(await portOf(account, container), paths, signal)) {
                    addToSummary(summary, files);
                    summary.gone += gone.length;
                    await send(summary);
                }
                return summary;
            },
        },
        change(items, change, expected, seen) {
            // The check comes before the start, so a change that breaks the rules never becomes a
            // run. A change of the tier alone is checked as an empty set of properties and passes.
            const problem = changesProblem(change.properties ?? {});
            if (problem !== undefined) {
                throw new StorageRefusal(storageError("unsupported", problem));
            }
            return runs.start(items, change, expected, seen);
        },
        cancel: runs.cancel,
        retry: runs.retry,
        forget: runs.forget,
        watch: watchState(runs.list, runs.onChange),
        container: async (account, container) => containerFacts(await clients.blob(account), container),
        readAcl: async (account, container) => accessPolicies(await containerOf(account, container)).read(),
        writeAcl: async (account, container, read, wanted) => saveAcl(accessPolicies(await containerOf(account, container)), read, wanted),
    };
}
