/*
 * Shows a job's recorded runs as a table in which a run unfolds into its steps. The entries from
 * the reading are grouped into runs, and these are flattened into lines: a heading for each run,
 * followed by its steps if it is open. Folding and selection are local state that refers to runs
 * and entries by id, so both still fit after the lines have been rebuilt from a newer reading.
 */
import { useState, type ReactNode } from "react";
import type { HistoryEntry } from "../../backend/job-scheduler/types/historyTypes.ts";
import type { ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { Icon } from "../pieces/Icon.tsx";
import { Ring } from "../pieces/Signs.tsx";
import { ListTable, type ListColumn } from "../pieces/ListTable.tsx";
import { shownClock, shownDay, shownSpan } from "./agentTimes.ts";
import type { useHistory } from "./agentStore.ts";
import { runsOf, startOf, type JobRun } from "./jobRuns.ts";
import { OutcomeSign } from "./OutcomeSign.tsx";

/**
 * One row of the table, in one of three forms. A heading has the run and, if the end was recorded,
 * the entry for the whole run. A step has its own entry, and a step that wasn't reached has notRun
 * instead of an entry.
 */
interface Line {
    run: JobRun;
    /**
     * Missing on a heading whose run has no recorded end, and on steps that weren't reached.
     */
    entry?: HistoryEntry;
    /** A step that the run didn't reach. */
    notRun?: { step: number; name: string };
}

/** The steps that the latest run didn't reach. Their names come from earlier runs. */
function notRun(runs: readonly JobRun[], { stepCount = 0 }: ListedJob): Line[] {
    const [run] = runs;
    const last = run?.steps.at(-1)?.step;
    // Without a recorded end the run may still get to its later steps, and without any recorded
    // step there is no point to count from.
    if (!run?.whole || last === undefined) {
        return [];
    }
    // With 5 steps and step 3 as the last one recorded, the length is 2 and the lines are for
    // steps 4 and 5. If the job now has fewer steps than the run recorded, there are no lines.
    return Array.from({ length: Math.max(0, stepCount - last) }, (_, at) => {
        const step = last + 1 + at;
        // Takes the first match, so the name from the most recent run wins. A step that no listed
        // run has reached gets an empty name.
        const name = runs.flatMap(({ steps }) => steps).find((other) => other.step === step)?.name ?? "";
        return { run, notRun: { step, name } };
    });
}

/**
 * The columns need isOpen because the sign on a heading shows whether its run is unfolded.
 */
const columns = (now: string, isOpen: (run: JobRun) => boolean): ListColumn<Line>[] => [
    {
        title: "Run and steps",
        // The entry for the whole run has step 0, so a heading is what remains once both kinds of
        // step are ruled out. This also covers a run without an entry.
        show: ({ run, entry, notRun }) =>
            notRun ? (
                `${notRun.step} ${notRun.name}`
            ) : entry && entry.step > 0 ? (
                `${entry.step} ${entry.name}`
            ) : (
                <b className="run" data-open={isOpen(run)}>
                    <Icon name="unfold" />
                    {shownDay(startOf(run), now)}
                </b>
            ),
    },
    { title: "Started", isRare: true, show: ({ run, entry, notRun }) => !notRun && shownClock(entry?.started ?? startOf(run)) },
    {
        title: "Result",
        // A line with neither notRun nor an entry can only be the heading of a run whose end
        // wasn't recorded.
        show: ({ entry, notRun }) =>
            notRun ? (
                <span className="muted">Not run</span>
            ) : entry ? (
                <OutcomeSign outcome={entry.outcome} />
            ) : (
                <span className="muted">No end recorded</span>
            ),
    },
    { title: "Took", is: "number", isRare: true, show: ({ entry }) => entry && shownSpan(entry.took) },
    {
        title: "Message",
        is: "whole",
        // The code is added only if the message doesn't contain its digits yet. With code 208, a
        // message that mentions 208 stays as it is, and any other gets " Error 208" at its end.
        show: ({ entry }) =>
            entry
            && `${entry.message}${entry.code !== undefined && !entry.message.includes(String(entry.code)) ? ` Error ${entry.code}` : ""}`,
    },
];

/**
 * Identifies a line across readings, where its index would shift as runs are added. A step that
 * wasn't reached has no id, so it uses its negated number: step 4 becomes -4. A heading without an
 * entry gets zero.
 */
const keyOf = ({ run, entry, notRun }: Line): { run: number; entry: number } => ({
    run: run.id,
    entry: entry?.id ?? -(notRun?.step ?? 0),
});

/** The runs of a job with their steps, newest first. */
export function JobHistory({ job, now, reading }: { job: ListedJob; now: string; reading: ReturnType<typeof useHistory> }): ReactNode {
    // Holds just the runs that the user has folded or unfolded; the others follow the default in
    // isOpen.
    const [folded, setFolded] = useState<ReadonlyMap<number, boolean>>(new Map());
    const [chosen, setChosen] = useState<{ run: number; entry: number }>();
    const { answer, failure } = reading;
    if (!answer) {
        return failure === undefined ? (
            <p className="opening muted" role="status">
                <Ring /> Reading the history
            </p>
        ) : (
            <p className="notice failed" role="alert">
                <Icon name="failed" /> {failure}
            </p>
        );
    }
    const runs = runsOf(answer.entries);
    const [newest] = runs;
    // The newest run is open by default. When a newer one arrives, the previous one closes, unless
    // the user has set it by hand.
    const isOpen = (run: JobRun): boolean => folded.get(run.id) ?? run === newest;
    // Steps that weren't reached are listed under the newest run alone, because stepCount
    // describes the job as it is now and may not fit older runs.
    const lines = runs.flatMap((run): Line[] => [
        { run, ...(run.whole && { entry: run.whole }) },
        ...(isOpen(run) ? [...run.steps.map((entry) => ({ run, entry })), ...(run === newest ? notRun(runs, job) : [])] : []),
    ]);
    // Gives -1 while nothing is chosen, or if the chosen line has been folded away.
    const at = lines.findIndex((line) => {
        const key = keyOf(line);
        return key.run === chosen?.run && key.entry === chosen.entry;
    });
    if (runs.length === 0) {
        return (
            <p className="side-hint">
                {job.running
                    ? "No step has finished yet."
                    : job.lastRun
                      ? "The server no longer has a record of its runs."
                      : "The job hasn't run yet."}
            </p>
        );
    }
    return (
        <>
            <ListTable
                label={`Runs of ${job.name}`}
                columns={columns(now, isOpen)}
                rows={lines}
                chosen={at}
                choose={(line) => setChosen(keyOf(line))}
                open={({ run }) => setFolded(new Map(folded).set(run.id, !isOpen(run)))}
                level={({ run, entry, notRun }) => (notRun || (entry && entry !== run.whole) ? 1 : 0)}
            />
            {failure !== undefined && <p className="side-hint">Newer runs may be missing, since they could not be read: {failure}</p>}
            {answer.isCut && <p className="side-hint">Older runs are not shown.</p>}
        </>
    );
}
