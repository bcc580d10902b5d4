import { randomUUID } from "node:crypto";
import { serviceError } from "../serviceErrors.ts";
import { StorageRefusal } from "../storageErrors.ts";
import { chosenFiles } from "./chosenFiles.ts";
import { createPropertiesOps } from "./propertiesOps.ts";
import type { FileProperties, PropertiesPort } from "./propertiesPort.ts";
import type { ChangeRun, ChosenItems, WantedChange } from "./requests.ts";
import { createTierOps } from "./tierOps.ts";

const changedAtOnce = 16;
const shownFailures = 200;
/** After so many refusals of one kind in a row the rest isn't tried: the account or the way to it is at fault. */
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
    failedPaths: string[];
    cancelled: AbortController;
}

const messageOf = (thrown: unknown): string => {
    const error = serviceError(thrown);
    return error instanceof Error ? error.message : String(error);
};

/** Changes of many files. They go on when no window looks, and end with the program. */
export function createChangeRuns(portOf: (account: string, container: string) => Promise<PropertiesPort>): ChangeRuns {
    const runs = new Map<string, Running>();
    const listeners = new Set<() => void>();
    let waiting: NodeJS.Timeout | undefined;
    const tell = (): void => {
        waiting ??= setTimeout(() => {
            waiting = undefined;
            listeners.forEach((listener) => listener());
        }, betweenReports);
    };

    async function run({ shown, failedPaths, cancelled: { signal } }: Running, paths: readonly string[], seen: Record<string, string>) {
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
            if (Object.hasOwn(seen, file.path) && seen[file.path] !== file.etag) {
                fail(file.path, "It has changed on the service since it was read. Look at it anew, then decide again.");
                return;
            }
            try {
                // In the archive nothing but tags could be changed, so the tier comes last.
                const hasOthers = change.properties ? await properties.change(file, change.properties) : false;
                const hasOtherTier = change.tier ? await tiers.change(file, change.tier) : false;
                shown[hasOthers || hasOtherTier ? "changed" : "same"]++;
                refusedInARow = 0;
            } catch (error) {
                const refusal = serviceError(error);
                fail(file.path, messageOf(refusal));
                const isOfAll = refusal instanceof StorageRefusal && (refusal.category === "denied" || refusal.category === "unreachable");
                refusedInARow = isOfAll ? refusedInARow + 1 : 0;
                if (refusedInARow >= hopeless) {
                    whyStopped = new Error(`${messageOf(refusal)} The rest was left as it is.`, { cause: error });
                }
            }
        }

        for await (const { files, gone } of chosenFiles(port, paths, signal)) {
            gone.forEach((path) => fail(path, "It is no longer there."));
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
            signal.throwIfAborted();
            if (whyStopped) {
                throw whyStopped;
            }
        }
    }

    async function finish({ shown, cancelled }: Running, work: Promise<void>): Promise<void> {
        try {
            await work;
            shown.state = "done";
        } catch (error) {
            shown.state = cancelled.signal.aborted ? "cancelled" : "failed";
            if (shown.state === "failed") {
                shown.failure = messageOf(error);
            }
        }
        tell();
    }

    function begin(running: Running, paths: readonly string[], seen: Record<string, string>): void {
        runs.set(running.shown.id, running);
        tell();
        void finish(running, run(running, paths, seen));
    }

    return {
        list: async () => [...runs.values()].map(({ shown }) => shown),
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        start(items, change, expected, seen = {}) {
            const id = randomUUID();
            const shown: ChangeRun = { id, items, change, state: "running", expected, changed: 0, same: 0, failures: [], failed: 0 };
            begin({ shown, failedPaths: [], cancelled: new AbortController() }, items.paths, seen);
            return id;
        },
        cancel: (id) => runs.get(id)?.cancelled.abort(),
        retry(id) {
            const before = runs.get(id);
            if (before && before.shown.state !== "running") {
                const { failure: _, ...shown } = before.shown;
                begin(
                    {
                        shown: {
                            ...shown,
                            state: "running",
                            expected: before.failedPaths.length,
                            changed: 0,
                            same: 0,
                            failures: [],
                            failed: 0,
                        },
                        failedPaths: [],
                        cancelled: new AbortController(),
                    },
                    before.failedPaths,
                    {},
                );
            }
        },
        forget(id) {
            runs.get(id)?.cancelled.abort();
            runs.delete(id);
            tell();
        },
    };
}
