/*
 * Tests how history entries are grouped into runs and how the headline about the jobs is worded.
 * Both parts build their entries with one helper that counts the IDs down, so entries have to be
 * created newest first.
 */
import { expect, test } from "vitest";
import type { HistoryEntry } from "../../backend/job-scheduler/types/historyTypes.ts";
import type { JobList, ListedJob } from "../../backend/job-scheduler/types/jobTypes.ts";
import { runsOf } from "./jobRuns.ts";
import { whatMatters } from "./jobWords.ts";

let lastId = 100;
/**
 * `started` begins with the last digit of the day: "3T06:00" becomes "2027-01-03T06:00:00".
 */
const entry = (step: number, started: string, outcome = 1): HistoryEntry => ({
    id: lastId--,
    step,
    name: `Step ${step}`,
    outcome,
    started: `2027-01-0${started}:00`,
    took: 60,
    message: "",
});

test("each step is listed with its run, even if the server stopped during a run, or one is still running", () => {
    const entries = [
        entry(1, "4T06:00"),
        // The second step started in the hour that occurs twice when summer time ends.
        entry(0, "3T02:50", 0),
        entry(2, "3T02:05", 0),
        entry(1, "3T02:50"),
        // This run never ended.
        entry(1, "2T06:00"),
        entry(0, "1T06:00"),
        entry(1, "1T06:00"),
    ];
    // In the run of the 3rd, step 2 is earlier than the run's start at 02:50, but step 1 after it
    // isn't, so both belong to the run. The entry of the 2nd is earlier and forms a run without an
    // end.
    expect(runsOf(entries).map(({ whole, steps }) => [whole?.started.slice(8, 10), steps.map(({ step }) => step)])).toEqual([
        [undefined, [1]],
        ["03", [1, 2]],
        [undefined, [1]],
        ["01", [1]],
    ]);
});

const job = (name: string, more: Partial<ListedJob> = {}): ListedJob => ({
    id: name,
    name,
    enabled: true,
    outcome: 1,
    lastRun: "2027-01-03T06:00:00",
    stepCount: 4,
    ...more,
});
const list = (...jobs: ListedJob[]): JobList => ({ now: "2027-01-04T09:00:00", offset: "+01:00", jobs });
/**
 * Step 2 starts at 06:02 and takes 60 seconds, hence 06:03 in the headline. The run starts at the
 * job's `lastRun`, without which whatMatters would ignore it.
 */
const run = runsOf([entry(0, "3T06:00", 0), entry(2, "3T06:02", 0), entry(1, "3T06:00")])[0];
/**
 * This job failed last of all, but mustn't be named because it is switched off.
 */
const off = job("Old", { enabled: false, outcome: 0, lastRun: "2027-01-04T06:00:00" });

test.each([
    ["There are no jobs yet.", "", list(), undefined],
    ["No job failed in its last run.", "Of 2 jobs, 1 is switched off.", list(job("A"), off), undefined],
    [
        "A failed yesterday at 06:03 in step 2, Step 2.",
        "The 2 steps after it haven't run. One more job failed before that.",
        list(job("A", { outcome: 0 }), job("B", { outcome: 0, lastRun: "2027-01-01T06:00:00" })),
        run,
    ],
    ["A failed yesterday 06:00.", "", list(job("A", { outcome: 0 })), undefined],
    ["SQL Server Agent isn't running, so no jobs will start.", expect.any(String), { ...list(job("A")), isAgentRunning: false }, undefined],
] as const)("%s", (first, more, jobs, last) => {
    expect(whatMatters(jobs, last)).toEqual({ first, more });
});
