/*
 * Runs changes of access lists in the background and keeps their state for display. `start`
 * returns an id at once, while the work continues with a signal from `BackgroundRuns`. Progress
 * and the ending are merged into the state of the run, and listeners are told each time, so that
 * they can fetch the new state with `list`.
 */
import { randomUUID } from "node:crypto";
import { BackgroundRuns, endingOf } from "../../../backgroundRuns.ts";
import { Listeners } from "../../../watchState.ts";
import { serviceMessage } from "../../serviceErrors.ts";
import type { AclChange, AclOutcome, AclProgress, AclRun } from "../requests.ts";

export interface AclRuns {
    list(): Promise<AclRun[]>;
    onChange(listener: () => void): () => void;
    start(change: AclChange, failed: string[] | undefined): string;
    cancel(id: string): void;
    forget(id: string): void;
}

/** Makes the change, or retries the items that failed. */
type ChangeLists = (
    change: AclChange,
    failed: string[] | undefined,
    signal: AbortSignal,
    onProgress: (progress: AclProgress) => void,
) => Promise<AclOutcome>;

/** Changes all access lists in a folder. If a change ended with the window, only half of the lists would be changed. */
export function createAclRuns(changeLists: ChangeLists): AclRuns {
    const runs = new BackgroundRuns<{ shown: AclRun }>();
    const changed = new Listeners();

    return {
        list: async () => runs.all().map(([, { shown }]) => shown),
        onChange: changed.add,
        start(change, failedBefore) {
            const id = randomUUID();
            const run = { shown: { id, change, failedBefore, state: "running", changed: 0, failed: 0, failures: [] } as AclRun };
            const put = (changes: Partial<AclRun>): void => {
                // Replaces the object, so a state that was handed out earlier doesn't change.
                // Counts overwrite the previous ones and aren't added up, so reports have to
                // contain totals.
                run.shown = { ...run.shown, ...changes };
                changed.tell();
            };
            runs.start(id, run, async (signal) => {
                // Changes nothing, but tells the listeners about the new run.
                put({});
                put(await endingOf(signal, () => changeLists(change, failedBefore, signal, put), serviceMessage));
            });
            return id;
        },
        cancel: (id) => runs.cancel(id),
        forget: (id) => void runs.forget(id),
    };
}
