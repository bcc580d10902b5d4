// The changes that a user can make to a job before saving it. Nothing else in the job is changed.
import { jobFields, scheduleFields, stepFields, tooLong } from "../../backend/job-scheduler/mssql/agentFields.ts";
import { AFTER, FREQUENCY, LAST_SECOND, NO_END_DATE, THEN, WITHIN_DAY } from "../../backend/job-scheduler/mssql/constants.ts";
import { withKeys } from "../../backend/job-scheduler/mssql/jobPlan.ts";
import type { JobDefinition, JobStep } from "../../backend/job-scheduler/types/jobTypes.ts";
import type { Schedule } from "../../backend/job-scheduler/types/scheduleTypes.ts";
import { scheduleWords } from "./scheduleWords.ts";

const newKey = (): string => `new ${crypto.randomUUID()}`;

export const newStep = (database: string, key = newKey()): JobStep => ({
    key,
    name: "",
    subsystem: "TSQL",
    command: "",
    database,
    databaseUser: "",
    onSuccess: THEN.succeed,
    onSuccessStep: "0",
    onFailure: THEN.fail,
    onFailureStep: "0",
    retries: 0,
    retryInterval: 0,
    successCode: 0,
    outputFile: "",
    flags: 0,
    proxy: 0,
});

export function newJob(database: string): JobDefinition {
    const step = newStep(database);
    return {
        name: "",
        enabled: true,
        description: "",
        category: "",
        owner: "",
        startStep: step.key,
        deleteLevel: AFTER.never,
        eventLogLevel: AFTER.never,
        emailLevel: AFTER.never,
        emailOperator: "",
        pageLevel: AFTER.never,
        pageOperator: "",
        netSendLevel: AFTER.never,
        netSendOperator: "",
        steps: [step],
        schedules: [],
    };
}

/** Copies a job. The copy is switched off, since both would otherwise do the same work at the same time. */
export function copyOf(job: JobDefinition): JobDefinition {
    const keys = new Map(job.steps.map(({ key }) => [key, newKey()]));
    return {
        ...withKeys(job, (key) => keys.get(key) ?? key),
        name: `Copy of ${job.name}`,
        enabled: false,
        // The copy belongs to the user who creates it.
        owner: "",
        schedules: job.schedules.map((schedule) => ({ ...schedule, key: newKey(), jobs: 0, next: undefined })),
    };
}

/** Turns a deleted job into a new one. Its schedules may have been deleted, too, so it gets new ones. */
export const madeAgain = (job: JobDefinition): JobDefinition => ({
    ...job,
    schedules: job.schedules.map((schedule) => ({ ...schedule, key: newKey(), jobs: 0, next: undefined })),
});

export const setStep = (job: JobDefinition, key: string, changes: Partial<JobStep>): JobDefinition => ({
    ...job,
    steps: job.steps.map((step) => (step.key === key ? { ...step, ...changes } : step)),
});

/** Inserts a step. If it is the last one, the step before it now continues with it instead of ending the job. */
export function insertStep(job: JobDefinition, place: number, step: JobStep): JobDefinition {
    const before = job.steps[place - 1];
    const isLast = place === job.steps.length;
    const steps = job.steps.map((other) =>
        isLast && other === before && other.onSuccess === THEN.succeed ? { ...other, onSuccess: THEN.next } : other,
    );
    const added = isLast ? step : { ...step, onSuccess: THEN.next };
    return { ...job, steps: steps.toSpliced(place, 0, added), ...(steps.length === 0 && { startStep: step.key }) };
}

/** Adds a step after the given one, or at the end. */
export function addStep(job: JobDefinition, behind: string | undefined, database: string): { job: JobDefinition; key: string } {
    const at = job.steps.findIndex(({ key }) => key === behind);
    const step = newStep(database);
    return { job: insertStep(job, at < 0 ? job.steps.length : at + 1, step), key: step.key };
}

/** Removes a step. Steps that led to it now continue with the next one, and the new last step ends the job. */
export function dropStep(job: JobDefinition, key: string): JobDefinition {
    const left = job.steps.filter((step) => step.key !== key);
    const steps = left.map((step, at) => {
        const follow = (then: number, to: string, end: number): number => {
            const next = then === THEN.goTo && to === key ? THEN.next : then;
            return next === THEN.next && at === left.length - 1 ? end : next;
        };
        const [onSuccess, onFailure] = [
            follow(step.onSuccess, step.onSuccessStep, THEN.succeed),
            follow(step.onFailure, step.onFailureStep, THEN.fail),
        ];
        return {
            ...step,
            onSuccess,
            onFailure,
            ...(step.onSuccessStep === key && { onSuccessStep: "0" }),
            ...(step.onFailureStep === key && { onFailureStep: "0" }),
        };
    });
    return { ...job, steps, startStep: job.startStep === key ? (left[0]?.key ?? "1") : job.startStep };
}

/** `today` is the date as the Agent's number. */
export function addSchedule(job: JobDefinition, today: number): JobDefinition {
    const times = {
        type: FREQUENCY.daily,
        interval: 1,
        subdayType: WITHIN_DAY.atTime,
        subdayInterval: 0,
        relativeInterval: 0,
        recurrence: 0,
        startDate: today,
        endDate: NO_END_DATE,
        startTime: 60_000,
        endTime: LAST_SECOND,
    };
    return { ...job, schedules: [...job.schedules, { key: newKey(), name: scheduleWords(times), enabled: true, jobs: 0, ...times }] };
}

/** Renames a schedule with its times, as long as its name still describes them. */
export function setSchedule(job: JobDefinition, key: string, changes: Partial<Schedule>): JobDefinition {
    const change = (schedule: Schedule): Schedule => {
        const next = { ...schedule, ...changes };
        const longest = scheduleFields.name.longest!;
        return schedule.name === scheduleWords(schedule).slice(0, longest)
            ? { ...next, name: scheduleWords(next).slice(0, longest) }
            : next;
    };
    return { ...job, schedules: job.schedules.map((schedule) => (schedule.key === key ? change(schedule) : schedule)) };
}

/** Why the job can't be saved yet. */
export function whyUnfinished(job: JobDefinition): string | undefined {
    const names = job.steps.map(({ name }) => name.trim().toLowerCase());
    const twice = job.steps.find((_, at) => names.indexOf(names[at]!) < at);
    const told = [
        [job.emailLevel, job.emailOperator, "the e-mail"],
        [job.pageLevel, job.pageOperator, "the page"],
        [job.netSendLevel, job.netSendOperator, "the message"],
    ] as const;
    const nobody = told.find(([level, operator]) => level !== AFTER.never && operator === "");
    return (
        (job.name.trim() === "" && "The job has no name yet.")
        || (job.steps.length === 0 && "The job has no steps, so it would do nothing.")
        || (names.includes("") && `Step ${names.indexOf("") + 1} has no name yet.`)
        || (twice && `Two steps are called ${twice.name}.`)
        || (nobody && `Choose who gets ${nobody[2]}.`)
        || (job.schedules.some(({ type, interval }) => type === FREQUENCY.weekly && interval === 0) && "A schedule has no day of the week.")
        || tooLong(jobFields, job)
        || job.steps.map((step) => tooLong(stepFields, step)).find(Boolean)
        || undefined
    );
}
