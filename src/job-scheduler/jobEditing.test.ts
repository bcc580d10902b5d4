/*
 * Checks job editing from draft to procedure calls, mostly with random jobs built from fixed
 * seeds. A job is read from server-like rows, edited with the draft functions, and then planned or
 * rebased; a small model of the server's step procedures replays the planned calls so that the
 * result can be compared with the draft. The remaining tests use fixed examples for the wording of
 * schedules and for the reasons why a job can't be saved.
 */
import { expect, test } from "vitest";
import type { AgentCall } from "../../backend/job-scheduler/mssql/agentCalls.ts";
import {
    jobFields,
    readFields,
    scheduleFields,
    stepFields,
    valuesOf,
    type AgentRow,
} from "../../backend/job-scheduler/mssql/agentFields.ts";
import { THEN } from "../../backend/job-scheduler/mssql/constants.ts";
import { planJob, withKeys } from "../../backend/job-scheduler/mssql/jobPlan.ts";
import type { JobDefinition } from "../../backend/job-scheduler/types/jobTypes.ts";
import { addSchedule, addStep, copyOf, dropStep, setSchedule, setStep, whyUnfinished } from "./jobDraft.ts";
import { rebaseJob } from "./jobRebase.ts";
import { countForm, dateForm, endDateForm, paceChanges, paceOf, timeForm, type FieldForm } from "./fieldTexts.ts";
import { scheduleWords, whenWords } from "./scheduleWords.ts";

/** Returns the same sequence of choices for the same seed. */
function createDice(seed: number): <Value>(...values: Value[]) => Value {
    let state = seed;
    return (...values) => {
        // `Math.imul` multiplies in 32 bits, and the mask clears the sign bit, so the index below
        // can't be negative.
        state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7f_ff_ff_ff;
        // The lowest bits of such a generator repeat quickly, so they are shifted out. With seed 1
        // the first state is 1103527590, shifted 4310654, and with four values the index is 2. At
        // least one value is needed; repeating one makes it likelier.
        return values[(state >> 8) % values.length]!;
    };
}

/**
 * A null becomes an empty text, so fields are read from texts only.
 */
const asRow = (values: Record<string, string | number | null>): AgentRow =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, String(value ?? "")]));

/** A random job, in the form that the server's documentation describes. */
function anyJob(seed: number): JobDefinition {
    // All choices come from one sequence, so adding or moving a `dice` call changes the jobs that
    // the seeds stand for.
    const dice = createDice(seed);
    // Hours, minutes and seconds as digits of one number: 23, 30 and 59 give 233059.
    const clock = (): number => dice(0, 5, 12, 23) * 10_000 + dice(0, 30, 59) * 100 + dice(0, 0, 15, 59);
    const count = dice(1, 2, 3, 5);
    const steps = Array.from({ length: count }, (_, at) =>
        asRow({
            step_id: at + 1,
            step_name: `Step ${at + 1}`,
            subsystem: dice("TSQL", "CmdExec", "PowerShell", "LogReader"),
            command: dice("EXEC dbo.x;\r\nGO", "", "x'y", null),
            database_name: dice("Shop", null),
            database_user_name: dice("dbo", null),
            on_success_action: dice(1, 3, 4),
            on_success_step_id: dice(0, 1, count),
            on_fail_action: dice(2, 3, 4),
            on_fail_step_id: dice(0, 1, count),
            retry_attempts: dice(0, 3),
            retry_interval: dice(0, 10),
            cmdexec_success_code: dice(0, 1),
            output_file_name: dice(null, "D:\\log.txt", " "),
            flags: dice(0, 2, 4, 8, 16, 32, 64),
            proxy_id: dice(null, 3),
        }),
    );
    const schedules = Array.from({ length: dice(0, 1, 2) }, (_, at) => {
        const type = dice(1, 4, 8, 16, 32, 64, 128);
        // Types 1, 64 and 128 don't use the interval fields, so either 0 or 1 may stand there and
        // must survive unchanged.
        const isUnused = type === 1 || type > 32;
        return asRow({
            schedule_id: at + 7,
            schedule_name: dice("Nightly", "x".repeat(128)),
            enabled: dice(0, 1),
            freq_type: type,
            freq_interval: isUnused ? dice(0, 1) : type === 8 ? dice(1, 62, 127) : type === 16 ? dice(1, 31) : dice(1, 6, 10),
            freq_subday_type: isUnused ? dice(0, 1) : dice(0, 1, 2, 4, 8),
            freq_subday_interval: dice(0, 15, 90),
            freq_relative_interval: type === 32 ? dice(1, 2, 4, 8, 16) : 0,
            freq_recurrence_factor: type > 4 && type < 64 ? dice(1, 3) : 0,
            active_start_date: dice(20250101, 20280229),
            active_end_date: dice(99991231, 20301231, 0),
            active_start_time: clock(),
            active_end_time: dice(235959, clock()),
        });
    });
    const own = asRow({
        name: dice("Month end", "Anna's", "日次"),
        enabled: dice(0, 1),
        description: dice("", null, "No description available."),
        category: dice("[Uncategorized (Local)]", null),
        owner: dice("anna", "SHOP\\anna", null),
        start_step_id: dice(1, count),
        delete_level: dice(0, 0, 1, 3),
        notify_level_eventlog: dice(0, 1, 2, 3),
        notify_level_email: dice(0, 2),
        notify_email_operator: dice("Office", null),
        notify_level_page: dice(0, 3),
        notify_page_operator: dice("Night watch", null),
        notify_level_netsend: 0,
        notify_netsend_operator: null,
    });
    // Keys are the server's numbers as texts: "1" onwards for steps, "7" and "8" for schedules.
    // `start_step_id` therefore matches a step's key, while a reference of "0" matches none.
    return {
        ...readFields(jobFields, own),
        steps: steps.map((row) => ({ key: row["step_id"]!, ...readFields(stepFields, row) })),
        schedules: schedules.map((row) => ({ key: row["schedule_id"]!, ...readFields(scheduleFields, row), jobs: 1 })),
    };
}

/**
 * Every day at 06:00 from 2 January 2027, without an end. Tests spread their differences over it.
 */
const times = {
    type: 4,
    interval: 1,
    subdayType: 1,
    subdayInterval: 0,
    relativeInterval: 0,
    recurrence: 0,
    startDate: 20270102,
    endDate: 99991231,
    startTime: 60_000,
    endTime: 235_959,
};

/**
 * Many messages name the seed, and `anyJob` with that seed builds the same job again.
 */
const seeds = Array.from({ length: 400 }, (_, at) => at + 1);

/**
 * Gives undefined if a form doesn't accept the text that it shows itself.
 */
const again = (form: FieldForm, value: number): number | undefined => form.read(form.show(value));

test("saving a job without changes makes no calls, even if its fields are set to their current texts again", () => {
    for (const seed of seeds) {
        const job = anyJob(seed);
        expect(planJob(job, job)).toEqual([]);
        let typed = job;
        for (const { key, ...schedule } of job.schedules) {
            // `paceChanges` returns nothing for the current pace, and the end date's form is made
            // from the schedule's own value, so 0 comes back as 0 and 99991231 as itself. Any
            // difference would show up as a call below.
            typed = setSchedule(typed, key, {
                ...paceChanges(schedule, paceOf(schedule)),
                startDate: again(dateForm, schedule.startDate)!,
                endDate: again(endDateForm(schedule.endDate), schedule.endDate)!,
                startTime: again(timeForm, schedule.startTime)!,
                endTime: again(timeForm, schedule.endTime)!,
                subdayInterval: again(countForm(0), schedule.subdayInterval)!,
            });
            // Whatever the combination of numbers, the description must not contain traces of a
            // missing word or date.
            expect(scheduleWords(schedule)).not.toMatch(/undefined|Invalid|\?|NaN/);
        }
        for (const { key, retries, retryInterval, successCode } of job.steps) {
            typed = setStep(typed, key, {
                retries: again(countForm(0), retries)!,
                retryInterval: again(countForm(0), retryInterval)!,
                successCode: again(countForm(0), successCode)!,
            });
        }
        expect(planJob(job, typed), `seed ${seed}`).toEqual([]);
        // Here the retyped job takes the place of the server's version: it must not count as
        // someone else's change.
        expect(rebaseJob(job, job, typed)).toEqual({ job, lost: [], again: [] });
    }
});

test("a change to a schedule always sends all its values, since the server replaces missing ones with defaults", () => {
    const job = { ...anyJob(3), schedules: [{ key: "7", name: "Nightly", enabled: true, jobs: 1, ...times }] };
    const off = setSchedule(job, "7", { enabled: false });
    // The name is taken out because it hasn't changed and isn't expected in the call.
    const { name: _, ...all } = valuesOf(scheduleFields, off.schedules[0]!);
    expect(planJob(job, off)).toEqual([{ does: "change", procedure: "sp_update_schedule", values: { schedule_id: 7, ...all } }]);
    // The expected call was itself built with `valuesOf`, so a few values are also checked against
    // fixed numbers.
    expect(all).toMatchObject({ enabled: 0, freq_type: 4, active_start_time: 60_000 });
});

type Row = Record<string, string | number>;

/**
 * The steps of a job after the procedures have run. Whether the server corrects references to moved steps isn't documented, so both ways
 * are tried.
 */
function afterCalls(before: JobDefinition | undefined, calls: readonly AgentCall[], corrects: boolean): { start: number; steps: Row[] } {
    const steps: Row[] = (before?.steps ?? []).map((step) => {
        // The two references are made numbers, so that `shift` can compare and move them.
        const { on_success_step_id, on_fail_step_id, ...values } = valuesOf(stepFields, step);
        return { ...values, on_success_step_id: Number(on_success_step_id), on_fail_step_id: Number(on_fail_step_id) };
    });
    let start = Number(before?.startStep ?? 1);
    // Moves references to step `from` or later. Inserting at step 2 calls `shift(2, 1)`, which
    // turns a reference to 2 into 3 and leaves 1 alone. The start step follows the same rule, and
    // nothing moves unless `corrects` is set.
    const shift = (from: number, by: number): void => {
        for (const step of corrects ? steps : []) {
            for (const name of ["on_success_step_id", "on_fail_step_id"]) {
                step[name] = Number(step[name]) >= from ? Number(step[name]) + by : step[name]!;
            }
        }
        start += corrects && start >= from ? by : 0;
    };
    for (const { procedure, values } of calls) {
        // What is left in `given` are the step's own columns. `step_id` counts from 1 and `at`
        // from 0; for calls without a step, `at` is NaN and isn't used.
        const { job_name: _, step_id, ...given } = values;
        const at = Number(step_id) - 1;
        if (procedure === "sp_delete_jobstep") {
            // A call must not delete a step that earlier calls have already removed or moved away.
            expect(steps[at]).toBeDefined();
            steps.splice(at, 1);
            shift(at + 1, -1);
        } else if (procedure === "sp_add_jobstep") {
            // A step may be inserted up to just behind the last one, but without leaving a gap.
            expect(at).toBeLessThanOrEqual(steps.length);
            // A step at the end doesn't renumber any others.
            shift(at + 1, at < steps.length ? 1 : 0);
            const usual = { on_success_action: 1, on_success_step_id: 0, on_fail_action: 2, on_fail_step_id: 0 };
            // Inserted only after the shift, so the new step's own references stay as the call
            // gave them. The check for the end also needs the old length.
            steps.splice(at, 0, { ...usual, ...given });
        } else if (procedure === "sp_update_jobstep") {
            // There is no proxy 0.
            expect(given["proxy_id"]).not.toBe(0);
            // Merges the given columns only, so a column that the plan wrongly leaves out keeps
            // its old value and is noticed later.
            Object.assign(steps[at]!, given);
        } else if (procedure === "sp_update_job" && given["start_step_id"] !== undefined) {
            start = Number(given["start_step_id"]);
        }
    }
    return { start, steps };
}

/** Makes random changes to a job's steps. The names of new steps begin with `word`. */
function editedSteps(before: JobDefinition, dice: ReturnType<typeof createDice>, word: string): JobDefinition {
    let job = before;
    // Counting down gives each added step its own name, such as "Mine 3" and "Mine 2".
    for (let change = dice(1, 2, 3, 5); change > 0; change--) {
        const { key } = dice(...job.steps);
        const target = dice(...job.steps).key;
        const what = dice("add", "add", "drop", "go", "start");
        if (what === "add") {
            const added = addStep(job, dice(key, undefined), "Shop");
            // The step needs a name to be found later. Half of the new steps also lead to an
            // existing one on failure, which tests references from new to old.
            job = setStep(added.job, added.key, { name: `${word} ${change}`, ...dice({}, { onFailure: THEN.goTo, onFailureStep: key }) });
        } else if (what === "drop" && job.steps.length > 1) {
            // The last remaining step isn't dropped, since the choices above need at least one. In
            // that case the final branch sets the start step instead.
            job = dropStep(job, key);
        } else if (what === "go") {
            // `anyJob` gives only 0 or 3 retries, so 9 marks the steps changed here. Taking away
            // the proxy covers the case where the plan must not send `proxy_id` 0.
            job = setStep(job, key, { onSuccess: THEN.goTo, onSuccessStep: target, retries: 9, ...dice({}, { proxy: 0 }) });
        } else {
            job = { ...job, startStep: target };
        }
    }
    return job;
}

/** A job as the server returns it, with numbered steps. */
function numbered(job: JobDefinition): JobDefinition {
    // A key such as "new …" on the second step becomes "2" wherever it is used. A key that no step
    // has, such as "0", stays as it is.
    const numberOf = (key: string): string => {
        const at = job.steps.findIndex((step) => step.key === key);
        return at < 0 ? key : String(at + 1);
    };
    return withKeys(job, numberOf);
}

test("when two people change a job, the additions of both are kept, and the changes made here apply to the same steps", () => {
    for (const seed of seeds) {
        const before = anyJob(seed);
        const mine = editedSteps(before, createDice(seed * 3), "Mine");
        // If nobody else has changed the job, the edited one must come back exactly, including its
        // new keys.
        expect(rebaseJob(before, mine, before), `seed ${seed}`).toEqual({ job: mine, lost: [], again: [] });
        // The job was saved, but the answer was lost.
        const withTime = addSchedule(mine, 20_270_102);
        const [added] = withTime.schedules.slice(-1);
        // Imitates the saved state: steps are numbered and the new schedule has the server's key
        // "99". The draft still has its "new" keys, so rebasing must recognize both as the same,
        // or saving again would add them twice.
        const saved = numbered({ ...withTime, schedules: [...mine.schedules, { ...added!, key: "99", jobs: 1 }] });
        expect(planJob(saved, rebaseJob(before, withTime, saved).job), `seed ${seed}`).toEqual([]);

        // The factors 3 and 5 give the two people different edits of the same job.
        const theirs = numbered(editedSteps(before, createDice(seed * 5), "Theirs"));
        const { job } = rebaseJob(before, mine, theirs);
        const names = job.steps.map(({ name }) => name);
        // Steps that were added and dropped again are no longer in either list, so only surviving
        // additions are required.
        for (const step of [...mine.steps, ...theirs.steps].filter(({ name }) => /^(?:Mine|Theirs)/.test(name))) {
            expect(names, `seed ${seed}`).toContain(step.name);
        }
        for (const step of mine.steps.filter(({ retries }) => retries === 9)) {
            // A changed step that someone else has deleted is added again.
            expect(job.steps.find(({ name }) => name === step.name)?.retries, `seed ${seed}`).toBe(9);
        }
        // No step may jump to a new step that isn't in the job. Other dangling numbers are
        // allowed, since `anyJob` makes them itself.
        for (const { onSuccess, onSuccessStep } of job.steps) {
            expect(onSuccess === THEN.goTo && onSuccessStep.startsWith("new") && !job.steps.some(({ key }) => key === onSuccessStep)).toBe(
                false,
            );
        }
    }
    const schedule = { key: "7", name: "Nightly", enabled: true, jobs: 1, ...times };
    const before = { ...anyJob(3), schedules: [schedule] };
    const mine = setSchedule(before, "7", { startTime: 50_000 });
    const theirs = {
        ...before,
        schedules: [
            { ...schedule, enabled: false },
            { ...schedule, key: "9" },
        ],
    };
    // Different fields of the same schedule are merged: their switching off and the start time
    // from here. Their added schedule keeps its own time.
    expect(rebaseJob(before, mine, theirs).job.schedules).toMatchObject([
        { key: "7", enabled: false, startTime: 50_000 },
        { key: "9", startTime: 60_000 },
    ]);
});

test("after any change to a job's steps, the calls produce exactly that job, and every step leads to the intended one", () => {
    for (const seed of seeds) {
        const dice = createDice(seed * 7);
        // About a quarter of the seeds test a job that doesn't exist yet. It starts from a copy,
        // so all its keys are new and the calls must build every step.
        const before = dice(true, true, true, false) ? anyJob(seed) : undefined;
        const job = editedSteps(before ?? copyOf(anyJob(seed)), dice, "New");
        // Counts from 1, as the server does; 0 means that no step has the key.
        const numberOf = (key: string): number => job.steps.findIndex((step) => step.key === key) + 1;
        for (const corrects of [true, false]) {
            // The same calls must give the right job whether or not the server corrects
            // references, so the plan can't rely on either.
            const { start, steps } = afterCalls(before, planJob(before, job), corrects);
            expect(steps.map(({ step_name }) => step_name)).toEqual(job.steps.map(({ name }) => name));
            expect(start, `start of ${seed}`).toBe(numberOf(job.startStep));
            for (const [at, step] of job.steps.entries()) {
                const given = steps[at]!;
                expect([given["on_success_action"], given["on_fail_action"]], `seed ${seed}`).toEqual([step.onSuccess, step.onFailure]);
                // An added step may lack these columns, which then count as 0.
                expect([given["retry_attempts"] ?? 0, given["proxy_id"] ?? 0]).toEqual([step.retries, step.proxy]);
                // A reference matters only if the action is a jump and its target exists;
                // otherwise the number may be anything.
                if (step.onSuccess === THEN.goTo && numberOf(step.onSuccessStep) > 0) {
                    expect(given["on_success_step_id"], `seed ${seed}`).toBe(numberOf(step.onSuccessStep));
                }
                if (step.onFailure === THEN.goTo && numberOf(step.onFailureStep) > 0) {
                    expect(given["on_fail_step_id"], `seed ${seed}`).toBe(numberOf(step.onFailureStep));
                }
            }
        }
    }
});

// Weekdays are added up from Sunday as 1 and Monday as 2: 62 is 2 + 4 + 8 + 16 + 32, Monday to
// Friday, and 11 is 1 + 2 + 8. A start time of 530 is 00:05:30.
test.each([
    ["Every day at 06:00", {}],
    ["Every 3 days at 06:00", { interval: 3 }],
    ["Every 15 minutes", { subdayType: 4, subdayInterval: 15, startTime: 0 }],
    ["Every 2 hours from 07:30 to 19:30", { subdayType: 8, subdayInterval: 2, startTime: 73_000, endTime: 193_000 }],
    ["Every weekday at 06:00", { type: 8, interval: 62, recurrence: 1 }],
    [
        "Every Monday, Wednesday and Sunday, every hour",
        { type: 8, interval: 11, recurrence: 1, subdayType: 8, subdayInterval: 1, startTime: 0 },
    ],
    ["Every 2 weeks on Friday at 00:05:30", { type: 8, interval: 32, recurrence: 2, startTime: 530 }],
    ["Every 3 months on day 15 at 06:00", { type: 16, interval: 15, recurrence: 3 }],
    ["Every month on the last weekday at 23:30", { type: 32, interval: 9, relativeInterval: 16, recurrence: 1, startTime: 233_000 }],
    ["Once, on 2 January 2027 at 06:00", { type: 1, interval: 0 }],
    ["When the Agent starts", { type: 64 }],
    ["Every day at 06:00, until 31 December 2027", { endDate: 20271231 }],
])("%s", (words, changes) => {
    expect(scheduleWords({ ...times, ...changes })).toBe(words);
});

test("a job that can't be saved shows the reason; a schedule that is switched off is marked", () => {
    // A random job may notify an operator that it doesn't name, so both levels are set to 0. Each
    // check below then has only one reason to fail.
    const job = { ...anyJob(1), emailLevel: 0, pageLevel: 0, schedules: [] };
    expect(whyUnfinished(job)).toBeUndefined();
    expect(whyUnfinished({ ...job, name: " " })).toContain("no name");
    expect(whyUnfinished({ ...job, emailLevel: 2, emailOperator: "" })).toContain("e-mail");
    // One character over the limit, so the message must give both the actual and the allowed
    // length.
    expect(whyUnfinished({ ...job, description: "x".repeat(513) })).toContain("513 characters, but description has room for 512");
    expect(whenWords([{ key: "1", name: "", jobs: 1, enabled: false, ...times }])).toBe("Switched off: Every day at 06:00");
});
