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
 * Puts the history's entries together. A run notes each step when that ends, and itself last, so its steps are behind it in
 * a history that has the newest first. The oldest of them that began with the run or later is its first: those behind it belong
 * to a run that never came to its end. Later steps may have an earlier time, in the night when summer time ends.
 */
export function runsOf(entries: readonly HistoryEntry[]): JobRun[] {
    const runs: JobRun[] = [];
    const add = (steps: HistoryEntry[], whole?: HistoryEntry): void => {
        const newest = whole ?? steps[0];
        if (newest) {
            runs.push({ id: newest.id, ...(whole && { whole }), steps: steps.toReversed() });
        }
    };
    for (let at = 0; at < entries.length;) {
        const next = entries.findIndex(({ step }, index) => step === 0 && index > at);
        const end = next < 0 ? entries.length : next;
        const whole = entries[at]!.step === 0 ? entries[at] : undefined;
        const steps = entries.slice(whole ? at + 1 : at, end);
        const own = whole ? steps.findLastIndex(({ started }) => started >= whole.started) + 1 : 0;
        if (whole) {
            add(steps.slice(0, own), whole);
        }
        add(steps.slice(own));
        at = end;
    }
    return runs;
}

export const startOf = ({ whole, steps }: JobRun): string => (whole ?? steps[0]!).started;

/** The step that a run failed in. */
export const failedStep = ({ steps }: JobRun): HistoryEntry | undefined => steps.findLast(({ outcome }) => outcome === OUTCOME.failed);
