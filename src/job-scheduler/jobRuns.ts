import { OUTCOME } from "../../backend/job-scheduler/mssql/constants.ts";
import type { HistoryEntry } from "../../backend/job-scheduler/types/historyTypes.ts";

/** A run with what it has done, in the order of the steps. */
export interface JobRun {
    id: number;
    /** Missing while it runs, and when the Agent was ended before the run was. */
    whole?: HistoryEntry;
    steps: HistoryEntry[];
}

/**
 * Puts the history's entries together. A run notes each step when that ends, and itself last, so its steps stand behind it in
 * a history that has the newest first. Steps that began before the run did belong to one that never came to its end.
 */
export function runsOf(entries: readonly HistoryEntry[]): JobRun[] {
    const runs: JobRun[] = [];
    for (const entry of entries) {
        const run = runs.at(-1);
        if (entry.step === 0) {
            runs.push({ id: entry.id, whole: entry, steps: [] });
        } else if (run && (!run.whole || run.whole.started <= entry.started)) {
            run.steps.unshift(entry);
        } else {
            runs.push({ id: entry.id, steps: [entry] });
        }
    }
    return runs;
}

export const startOf = ({ whole, steps }: JobRun): string => (whole ?? steps[0]!).started;

/** The step that a run failed in. */
export const failedStep = ({ steps }: JobRun): HistoryEntry | undefined => steps.findLast(({ outcome }) => outcome === OUTCOME.failed);
