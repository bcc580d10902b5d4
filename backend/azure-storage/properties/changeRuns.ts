/*
 * Changes the properties and tiers of many files in background runs that can be listed, cancelled,
 * retried and forgotten by id. A run goes through the chosen files in batches, lets several loops
 * share each batch, and counts every file as changed, same or failed. These counts are kept in one
 * object that is updated in place and is also what the list returns, while listeners are only told
 * that something is new. A failure of one file doesn't end the run, but a long series of refusals
 * that concern all files does.
 */
import { randomUUID } from "node:crypto";
import { BackgroundRuns, endingOf } from "../../backgroundRuns.ts";
import { Listeners } from "../../watchState.ts";
import { serviceError, serviceMessage } from "../serviceErrors.ts";
import type { StorageError } from "../storageErrors.ts";
import { passes } from "../transfers/patience.ts";
import { chosenFiles } from "./chosenFiles.ts";
import { createPropertiesOps } from "./propertiesOps.ts";
import type { FileProperties, PropertiesPort } from "./propertiesPort.ts";
import type { ChangeRun, ChosenItems, WantedChange } from "./requests.ts";
import { createTierOps } from "./tierOps.ts";

const changedAtOnce = 16;
/**
 * Further failures are still counted and can be retried. Of 250 failures, 200 are listed with
 * their messages, but all 250 paths are kept.
 */
const shownFailures = 200;
/** After this many refusals of the same kind in a row, the remaining files aren't tried: the problem is the account or the connection. */
const hopeless = 50;
/** In milliseconds. */
const betweenReports = 100;

export interface ChangeRuns {
    list(): Promise<ChangeRun[]>;
    onChange(listener: () => void): () => void;
    start(items: ChosenItems, change: WantedChange, expected?: number, seen?: Record<string, string>): string;
    cancel(id: string): void;
    retry(id: string): void;
    forget(id: string): void;
}

interface Running {
    shown: ChangeRun;
    /** The files and folders of this attempt. */
    paths: readonly string[];
    /**
     * Unlike the failures that are shown, this list has no limit, because a retry starts from it.
     */
    failedPaths: string[];
}

/** Changes many files. A run continues without a window, and ends with the program. */
export function createChangeRuns(portOf: (account: string, container: string) => Promise<PropertiesPort>): ChangeRuns {
    const runs = new BackgroundRuns<Running>();
    const changed = new Listeners();
    let waiting: NodeJS.Timeout | undefined;
    const tell = (): void => {
        // A timer that is already waiting is left alone instead of being started again. However
        // many files finish within 100 ms, listeners are told once, and a steady stream of changes
        // can't put the report off.
        waiting ??= setTimeout(() => {
            waiting = undefined;
            changed.tell();
        }, betweenReports);
    };

    async function run({ shown, paths, failedPaths }: Running, seen: Record<string, string>, signal: AbortSignal) {
        const { items, change } = shown;
        const port = await portOf(items.account, items.container);
        const properties = createPropertiesOps(port);
        const tiers = createTierOps(port);
        let refusedInARow = 0;
        let whyStopped: Error | undefined;

        const fail = (path: string, message: string): void => {
            failedPaths.push(path);
            shown.failed++;
            if (shown.failures.length < shownFailures) {
                shown.failures.push({ path, message });
            }
        };

        async function changeOne(file: FileProperties): Promise<void> {
            // Only files whose etag was given are compared. Looking for own keys keeps a file
            // called "constructor" from matching something that every object inherits.
            if (Object.hasOwn(seen, file.path) && seen[file.path] !== file.etag) {
                fail(file.path, "It has changed on the service since it was read. Refresh it, then decide again.");
                return;
            }
            try {
                // Archived files only allow changes of tags, so the tier is changed last.
                const hasOthers = change.properties ? await properties.change(file, change.properties) : false;
                const hasOtherTier = change.tier ? await tiers.change(file, change.tier) : false;
                // A file counts as changed if either step did something, and as the same if it
                // already had all that was wanted.
                shown[hasOthers || hasOtherTier ? "changed" : "same"]++;
                refusedInARow = 0;
            } catch (error) {
                const refusal = serviceError(error);
                fail(file.path, serviceMessage(refusal));
                const isOfAll = passes(refusal) || (refusal as Partial<StorageError>).category === "denied";
                // A refusal that concerns only this file starts the count again, as does a
                // success. As several files are under way at once, "in a row" means in the order
                // in which they finish.
                refusedInARow = isOfAll ? refusedInARow + 1 : 0;
                if (refusedInARow >= hopeless) {
                    // This only leaves a note. The loops finish the files they are working on, and
                    // the error is thrown after that.
                    whyStopped = new Error(`${serviceMessage(refusal)} The remaining files weren't changed.`, { cause: error });
                }
            }
        }

        for await (const { files, gone } of chosenFiles(port, paths, signal)) {
            gone.forEach((path) => fail(path, "It no longer exists."));
            // All loops take from this one iterator, so each file is handed out once, and a slow
            // file holds up only its own loop.
            const waitingFiles = files.values();
            await Promise.all(
                Array.from({ length: changedAtOnce }, async () => {
                    for (const file of waitingFiles) {
                        if (signal.aborted || whyStopped) {
                            return;
                        }
                        await changeOne(file);
                        tell();
                    }
                }),
            );
            // By now no request of this batch is under way. Cancelling is checked first, so a run
            // that was cancelled while it was also failing ends as cancelled.
            signal.throwIfAborted();
            if (whyStopped) {
                throw whyStopped;
            }
        }
    }

    function begin(given: Pick<ChangeRun, "id" | "items" | "change" | "expected">, paths: readonly string[], seen: Record<string, string>) {
        // Each attempt starts with fresh counts, also when a retry uses the id again.
        const shown: ChangeRun = { ...given, state: "running", changed: 0, same: 0, failures: [], failed: 0 };
        const running: Running = { shown, paths, failedPaths: [] };
        runs.start(shown.id, running, async (signal) => {
            tell();
            // The ending is merged into the object that is already listed, so the counts reached
            // so far stay visible.
            Object.assign(shown, await endingOf(signal, () => run(running, seen, signal), serviceMessage));
            tell();
        });
    }

    return {
        list: async () => runs.all().map(([, { shown }]) => shown),
        onChange: changed.add,
        // Without etags from the caller, no file is checked for changes since it was read.
        start(items, change, expected, seen = {}) {
            const id = randomUUID();
            begin({ id, items, change, expected }, items.paths, seen);
            return id;
        },
        cancel: (id) => runs.cancel(id),
        retry(id) {
            // A run that is still under way is left alone, as is an unknown id.
            const before = runs.get(id);
            if (before && !runs.isUnderWay(id)) {
                const { items, change, state, expected } = before.shown;
                // If it ended early, some files haven't been tried yet. Those that are done stay as they are.
                const isRest = state === "failed";
                // If a run over 1000 files stops after 300, all the original paths are gone
                // through again, and the expected number stays. Otherwise only the failed files
                // are tried, and their number is the expected one.
                const paths = isRest ? before.paths : before.failedPaths;
                // No etags are passed on, so a file that was refused because it had changed is now
                // changed anyway.
                begin({ id, items, change, expected: isRest ? expected : paths.length }, paths, {});
            }
        },
        forget(id) {
            runs.forget(id);
            tell();
        },
    };
}
