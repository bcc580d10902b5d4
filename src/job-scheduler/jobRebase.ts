// Merges changes when two people edit the same job: the changes made here are applied to the current job from the server.
import { jobFields, scheduleFields, stepFields } from "../../backend/job-scheduler/mssql/agentFields.ts";
import { planJob, withKeys } from "../../backend/job-scheduler/mssql/jobPlan.ts";
import type { JobDefinition, JobStep } from "../../backend/job-scheduler/types/jobTypes.ts";
import type { Schedule } from "../../backend/job-scheduler/types/scheduleTypes.ts";
import { dropStep, insertStep, newStep } from "./jobDraft.ts";

type KeyOf = (key: string) => string | undefined;

const byKey = <Part extends { key: string }>(parts: readonly Part[], key: string | undefined): Part | undefined =>
    parts.find((part) => part.key === key);

/** Fields that only make sense together as groups, and each other field on its own. */
function groupsOf<Thing>(fields: Record<keyof Thing, unknown>, ...together: (keyof Thing)[][]): (keyof Thing)[][] {
    const single = (Object.keys(fields) as (keyof Thing)[]).filter((name) => !together.flat().includes(name));
    return [...together, ...single.map((name) => [name])];
}

const stepGroups = groupsOf<Omit<JobStep, "key">>(stepFields, ["onSuccess", "onSuccessStep"], ["onFailure", "onFailureStep"]);
/** Without the steps that a step leads to, since those change when other steps are added or removed. */
const contentGroups = stepGroups.filter(([name]) => name !== "onSuccess" && name !== "onFailure");
const scheduleGroups = groupsOf<Omit<Schedule, "key" | "jobs" | "next">>(scheduleFields, [
    "type",
    "interval",
    "relativeInterval",
    "recurrence",
    "subdayType",
    "subdayInterval",
    "endTime",
]);
const { startStep: _, ...ownFields } = jobFields;
const jobGroups = groupsOf<Omit<JobDefinition, "steps" | "schedules" | "startStep">>(ownFields);

/** The fields that have changed, with their new values. */
const changesIn = <Thing>(groups: (keyof Thing)[][], before: Thing, now: Thing): Partial<Thing> =>
    Object.fromEntries(
        groups
            .filter((group) => group.some((name) => before[name] !== now[name]))
            .flat()
            .map((name) => [name, now[name]]),
    ) as Partial<Thing>;

const isSame = (changes: object): boolean => Object.keys(changes).length === 0;

/**
 * Finds the current key of each step. The server numbers steps by position, so they are recognised by name, or by their command if they
 * have been renamed.
 */
function keysNow(before: JobDefinition, theirs: JobDefinition): KeyOf {
    const keys = new Map<string, string | undefined>();
    for (const { key, name, command } of before.steps) {
        const found =
            theirs.steps.find((step) => step.name === name)
            ?? theirs.steps.find(
                (step) =>
                    command !== ""
                    && step.key === key
                    && step.command === command
                    && !before.steps.some((other) => other.name === step.name),
            );
        keys.set(key, found?.key);
    }
    return (key) => (keys.has(key) ? keys.get(key) : key);
}

/** Deletes and adds the steps that were deleted and added here. `stays` can prevent the deletion of a step. */
function withSteps(
    job: JobDefinition,
    before: JobDefinition,
    mine: JobDefinition,
    keyOf: KeyOf,
    stays: (before: JobStep, now: JobStep) => boolean = () => false,
): JobDefinition {
    let result = job;
    for (const step of before.steps) {
        const now = byKey(result.steps, keyOf(step.key));
        if (now && !byKey(mine.steps, step.key) && !stays(step, now)) {
            result = dropStep(result, now.key);
        }
    }
    for (const [at, step] of mine.steps.entries()) {
        if (!byKey(before.steps, step.key)) {
            const behind = mine.steps.slice(0, at).findLast(({ key }) => byKey(result.steps, keyOf(key)));
            const place = behind ? result.steps.findIndex(({ key }) => key === keyOf(behind.key)) + 1 : 0;
            result = insertStep(result, place, newStep("", step.key));
        }
    }
    return result;
}

const nameOf = ({ name }: { name: string }): string => name || "without a name";

export interface RebasedJob {
    job: JobDefinition;
    /** Steps and schedules whose changes were left out, because someone else has changed or deleted them. */
    lost: string[];
    /** Steps that someone else has deleted, but that were changed here. They are new steps now, so that their texts aren't lost. */
    again: string[];
}

/** Whether the server already has all these changes, for example because the answer to a save was lost. */
function isSavedAs(mine: JobDefinition, theirs: JobDefinition): boolean {
    const numberOf = (key: string): string => {
        const at = mine.steps.findIndex((step) => step.key === key);
        return at < 0 ? key : String(at + 1);
    };
    const saved: JobDefinition = {
        ...withKeys(mine, numberOf),
        schedules: mine.schedules.map((schedule) => {
            const same = theirs.schedules.find((other) => isSame(changesIn(scheduleGroups, other, schedule)));
            return { ...schedule, key: (byKey(theirs.schedules, schedule.key) ?? same ?? schedule).key };
        }),
    };
    return planJob(theirs, saved).length === 0;
}

export function rebaseJob(before: JobDefinition, edited: JobDefinition, theirs: JobDefinition): RebasedJob {
    if (isSavedAs(edited, theirs)) {
        return { job: theirs, lost: [], again: [] };
    }
    const lost: string[] = [];
    const keyOf = keysNow(before, theirs);
    const again = edited.steps.filter((step) => {
        const was = byKey(before.steps, step.key);
        return was && keyOf(step.key) === undefined && !isSame(changesIn(contentGroups, was, step));
    });
    const added = `new ${crypto.randomUUID()}`;
    const mine = withKeys(edited, (key) => (byKey(again, key) ? `${added} ${key}` : key));
    // Adding and removing steps changes where other steps lead to. Any other difference was made by the user.
    const base = withSteps(before, before, mine, (key) => key);
    let job = withSteps(theirs, before, mine, keyOf, (was, now) => {
        const isChanged = !isSame(changesIn(contentGroups, was, now));
        if (isChanged) {
            lost.push(nameOf(now));
        }
        return isChanged;
    });
    for (const step of mine.steps) {
        const changes = changesIn(stepGroups, byKey(base.steps, step.key)!, step);
        const now = byKey(job.steps, keyOf(step.key));
        if (now) {
            const ways = {
                ...(changes.onSuccessStep !== undefined && { onSuccessStep: keyOf(changes.onSuccessStep) ?? "0" }),
                ...(changes.onFailureStep !== undefined && { onFailureStep: keyOf(changes.onFailureStep) ?? "0" }),
            };
            job = { ...job, steps: job.steps.map((other) => (other === now ? { ...now, ...changes, ...ways } : other)) };
        } else if (!isSame(changes)) {
            lost.push(nameOf(step));
        }
    }

    const schedules = theirs.schedules
        .filter(({ key }) => !byKey(before.schedules, key) || byKey(mine.schedules, key))
        .map((schedule) => {
            const [was, own] = [byKey(before.schedules, schedule.key), byKey(mine.schedules, schedule.key)];
            return was && own ? { ...schedule, ...changesIn(scheduleGroups, was, own) } : schedule;
        });
    for (const schedule of mine.schedules) {
        const was = byKey(before.schedules, schedule.key);
        if (!byKey(theirs.schedules, schedule.key)) {
            if (!was) {
                schedules.push(schedule);
            } else if (!isSame(changesIn(scheduleGroups, was, schedule))) {
                lost.push(nameOf(schedule));
            }
        }
    }
    return {
        job: {
            ...job,
            ...changesIn(jobGroups, before, mine),
            ...(mine.startStep !== base.startStep && { startStep: keyOf(mine.startStep) ?? job.startStep }),
            schedules,
        },
        lost,
        again: again.map(nameOf),
    };
}
