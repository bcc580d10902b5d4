import { OUTCOME } from "../../backend/job-scheduler/mssql/constants.ts";
import type { HistoryEntry } from "../../backend/job-scheduler/types/historyTypes.ts";

/** A run and its steps, in the order in which they ran. */
export interface JobRun {
    id: number;
    /** The entry for the complete run. Missing while the job is running, or if the Agent stopped before the job did. */
    whole?: HistoryEntry;
    steps: HistoryEntry[];
}

/**
 * Groups the history's entries into runs. The Agent records each step when it ends, and the run itself last, so in a history with the
 * newest first the steps come after their run. The oldest step that started with the run or later is the run's first one. Steps after that
 * belong to a run that never ended. In the night when summer time ends, later steps may have an earlier time.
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

/** The step in which a run failed. */
export const failedStep = ({ steps }: JobRun): HistoryEntry | undefined => steps.findLast(({ outcome }) => outcome === OUTCOME.failed);
