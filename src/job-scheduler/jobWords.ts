/*
 * Puts the state of a server's jobs into a headline and a second sentence. The cases are tried in
 * order: no jobs, a stopped Agent, no failure, and last the most recent failure. The run that is
 * passed in only adds detail to that failure, and lastFailed tells which job it has to come from.
 */
import { OUTCOME } from "../../backend/job-scheduler/mssql/constants.ts";
import type { JobList, ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { counted } from "../pieces/shownTimes.ts";
import { laterBy, shownDay, shownMoment } from "./agentTimes.ts";
import { failedStep, type JobRun } from "./jobRuns.ts";

/**
 * Jobs without a last run get an empty string, which sorts behind every date when the latest comes
 * first.
 */
const lastRunOf = ({ lastRun = "" }: ListedJob): string => lastRun;

/** The jobs whose last run failed, latest first. Jobs that are switched off don't matter. */
const failedOnes = (jobs: readonly ListedJob[]): ListedJob[] =>
    jobs
        .filter(({ outcome, running, enabled }) => outcome === OUTCOME.failed && !running && enabled)
        .toSorted((one, other) => lastRunOf(other).localeCompare(lastRunOf(one)));

export const lastFailed = (jobs: readonly ListedJob[]): ListedJob | undefined => failedOnes(jobs)[0];

const are = (count: number, what: string): string => `${count} ${count === 1 ? "is" : "are"} ${what}`;

/** What matters most about the jobs, and a second sentence with the rest. `run` is the last run of the job that failed most recently. */
export function whatMatters({ jobs, now, isAgentRunning }: JobList, run: JobRun | undefined): { first: string; more: string } {
    const off = jobs.filter(({ enabled }) => !enabled).length;
    const running = jobs.filter((job) => job.running).length;
    const others = [running > 0 && are(running, "running"), off > 0 && are(off, "switched off")].filter(Boolean).join(", ");
    if (jobs.length === 0) {
        return { first: "There are no jobs yet.", more: "" };
    }
    // Compared with false, so that an unknown state isn't reported as a stopped Agent.
    if (isAgentRunning === false) {
        return { first: "SQL Server Agent isn't running, so no jobs will start.", more: "An administrator of the server can start it." };
    }
    const failed = lastFailed(jobs);
    if (!failed) {
        return { first: "No job failed in its last run.", more: others && `Of ${counted(jobs.length, "job")}, ${others}.` };
    }
    // A run that hasn't ended, or that started at another time than the job's last run, can't
    // explain this failure. Then no step is named, and the time is that of `lastRun`.
    const step = run?.whole && run.whole.started === failed.lastRun ? failedStep(run) : undefined;
    const end = step && laterBy(step.started, step.took);
    const when = end
        ? `${shownDay(end, now) === "Today" ? "" : `${shownDay(end, now)} `}at ${end.slice(11, 16)}`
        : shownMoment(failed.lastRun!, now);
    // Later steps are missing only if the failed step was the last that ran; a job may also go on
    // after a failure. With 4 steps and a failure in step 2, 4 - 2 = 2 steps haven't run.
    const notRun = step && failed.stepCount !== undefined && run!.steps.at(-1) === step ? failed.stepCount - step.step : 0;
    // One less, because the headline already names the latest.
    const alsoFailed = failedOnes(jobs).length - 1;
    return {
        first: `${failed.name} failed ${when.replace(/^(?:Today|Yesterday)/, (day) => day.toLowerCase())}${step ? ` in step ${step.step}, ${step.name}` : ""}.`,
        more: [
            notRun > 0 && (notRun === 1 ? `Step ${step!.step + 1} hasn't run.` : `The ${notRun} steps after it haven't run.`),
            alsoFailed > 0 && `${alsoFailed === 1 ? "One more job" : `${alsoFailed} more jobs`} failed before that.`,
            others && `Of ${counted(jobs.length, "job")}, ${others}.`,
        ]
            .filter(Boolean)
            .join(" "),
    };
}
