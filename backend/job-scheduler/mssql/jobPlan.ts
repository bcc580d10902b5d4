// Finds the calls of the Agent's procedures that turn one job into another. The procedures number steps by position and renumber them
// whenever one is added or removed. Here steps have keys, so that "go to step 3" still means the same step afterwards.
import type { JobDefinition, JobStep } from "../types/jobTypes.ts";
import type { Schedule } from "../types/scheduleTypes.ts";
import type { AgentCall } from "./agentCalls.ts";
import { changedValues, jobFields, scheduleFields, stepFields, valuesOf, type AgentValues } from "./agentFields.ts";
import { AFTER, THEN } from "./constants.ts";

const { onSuccess, onSuccessStep, onFailure, onFailureStep, ...contentFields } = stepFields;
const wayFields = { onSuccess, onSuccessStep, onFailure, onFailureStep };

/** The procedures treat an empty file name as unchanged, so a space is sent to clear it. */
const forServer = (values: AgentValues): AgentValues => (values["output_file_name"] === "" ? { ...values, output_file_name: " " } : values);

const keysOf = (things: readonly { key: string }[]): string[] => things.map(({ key }) => key);

const isEmpty = (values: AgentValues): boolean => Object.keys(values).length === 0;

const goesTo = (step: JobStep): boolean => step.onSuccess === THEN.goTo || step.onFailure === THEN.goTo;

function stepCalls(job: AgentValues, before: readonly JobStep[], after: readonly JobStep[]): AgentCall[] {
    const calls: AgentCall[] = [];
    const [old, now] = [keysOf(before), keysOf(after)];
    const kept = after.filter(({ key }) => old.includes(key));
    const hasNew = kept.length < after.length;
    const isRenumbered = kept.some(({ key }) => old.indexOf(key) !== now.indexOf(key)) || kept.length < before.length;
    const update = (step_id: number, values: AgentValues): void => {
        if (!isEmpty(values)) {
            calls.push({ does: "change", procedure: "sp_update_jobstep", values: { ...job, step_id, ...forServer(values) } });
        }
    };
    /** The number that a step will have in the end, or 0 if it is removed. A number that never belonged to a step stays as it is. */
    const numberOf = (key: string): number => (now.includes(key) ? now.indexOf(key) + 1 : old.includes(key) ? 0 : Number(key));
    const ways = (step: JobStep): AgentValues => ({
        on_success_action: step.onSuccess,
        on_success_step_id: numberOf(step.onSuccessStep),
        on_fail_action: step.onFailure,
        on_fail_step_id: numberOf(step.onFailureStep),
    });

    // From last to first, so that the remaining steps keep their numbers until it is their turn.
    for (const { key } of before.toReversed()) {
        if (!now.includes(key)) {
            calls.push({ does: "drop", procedure: "sp_delete_jobstep", values: { ...job, step_id: Number(key) } });
        }
    }
    const late: [number, AgentValues][] = [];
    for (const [at, step] of kept.entries()) {
        const was = before[old.indexOf(step.key)]!;
        const changedWays = changedValues(wayFields, was, step);
        const content = changedValues(contentFields, was, step);
        const now = Object.fromEntries(Object.entries(ways(step)).filter(([name]) => name in changedWays));
        if (!hasNew && !isRenumbered) {
            update(Number(step.key), { ...now, ...content });
        } else {
            update(at + 1, content);
            late.push([after.indexOf(step) + 1, isRenumbered && goesTo(step) ? ways(step) : now]);
        }
    }
    for (const [at, step] of after.entries()) {
        if (!old.includes(step.key)) {
            // The step that it goes to may not exist yet.
            const way: AgentValues = goesTo(step) ? {} : { on_success_action: step.onSuccess, on_fail_action: step.onFailure };
            const given = valuesOf(contentFields, step, (_, value) => value !== "" && value !== 0);
            calls.push({ does: "add", procedure: "sp_add_jobstep", values: { ...job, step_id: at + 1, ...given, ...way } });
            if (goesTo(step)) {
                late.push([at + 1, ways(step)]);
            }
        }
    }
    late.forEach(([number, values]) => update(number, values));
    return calls;
}

function scheduleCalls(job: AgentValues, before: readonly Schedule[], after: readonly Schedule[]): AgentCall[] {
    const calls: AgentCall[] = [];
    for (const { key } of before.filter(({ key }) => !keysOf(after).includes(key))) {
        calls.push({ does: "drop", procedure: "sp_detach_schedule", values: { ...job, schedule_id: Number(key) } });
    }
    for (const schedule of after) {
        const was = before.find(({ key }) => key === schedule.key);
        if (was) {
            const changed = changedValues(scheduleFields, was, schedule);
            // All values are sent together, since the procedure replaces missing ones with its defaults.
            const { name, ...all } = valuesOf(scheduleFields, schedule);
            const values = { ...("name" in changed && { new_name: name }), ...all };
            if (!isEmpty(changed)) {
                calls.push({ does: "change", procedure: "sp_update_schedule", values: { schedule_id: Number(schedule.key), ...values } });
            }
        } else if (isOnServer(schedule)) {
            calls.push({ does: "add", procedure: "sp_attach_schedule", values: { ...job, schedule_id: Number(schedule.key) } });
        } else {
            calls.push({ does: "add", procedure: "sp_add_jobschedule", values: { ...job, ...valuesOf(scheduleFields, schedule) } });
        }
    }
    return calls;
}

/** Whether the schedule exists on the server, where other jobs may use it, too. */
export const isOnServer = ({ key }: Schedule): boolean => /^\d+$/.test(key);

// The first step is set separately, since steps have keys here and numbers on the server.
const { startStep: _, ...ownFields } = jobFields;

/** Changes the keys of a job's steps, wherever they are used. */
export const withKeys = (job: JobDefinition, keyOf: (key: string) => string): JobDefinition => ({
    ...job,
    startStep: keyOf(job.startStep),
    steps: job.steps.map((step) => ({
        ...step,
        key: keyOf(step.key),
        onSuccessStep: keyOf(step.onSuccessStep),
        onFailureStep: keyOf(step.onFailureStep),
    })),
});

/** A step that ran as a proxy can't be changed back to the Agent's own account, so it is replaced by a copy. */
function withRenewed(before: JobDefinition, after: JobDefinition): JobDefinition {
    const renewed = after.steps.filter(({ key, proxy }) => proxy === 0 && (before.steps.find((was) => was.key === key)?.proxy ?? 0) > 0);
    const keyOf = (key: string): string => (renewed.some((step) => step.key === key) ? `${key} renewed` : key);
    return withKeys(after, keyOf);
}

/** The calls that create a job, or turn the one that was read into another. None if nothing has changed. */
export function planJob(before: JobDefinition | undefined, wanted: JobDefinition): AgentCall[] {
    const after = before ? withRenewed(before, wanted) : wanted;
    const job = { job_name: before?.name ?? after.name };
    const start = after.steps.findIndex(({ key }) => key === after.startStep) + 1;
    if (!before) {
        const isTold = { emailOperator: after.emailLevel, pageOperator: after.pageLevel, netSendOperator: after.netSendLevel };
        const given = valuesOf(
            ownFields,
            after,
            (name, value) => value !== "" && (isTold as Partial<Record<string, number>>)[name] !== AFTER.never,
        );
        return [
            { does: "add", procedure: "sp_add_job", values: given },
            ...stepCalls(job, [], after.steps),
            ...(start > 1 ? [{ does: "change", procedure: "sp_update_job", values: { ...job, start_step_id: start } } as const] : []),
            ...scheduleCalls(job, [], after.schedules),
            // Without this call the job exists but never runs.
            { does: "add", procedure: "sp_add_jobserver", values: { ...job, server_name: "(LOCAL)" } },
        ];
    }
    const steps = stepCalls(job, before.steps, after.steps);
    const old = keysOf(before.steps);
    const isRenumbered = old.some((key, at) => after.steps[at]?.key !== key);
    const { job_name, ...own } = changedValues(ownFields, before, after);
    const changed = {
        ...own,
        ...((isRenumbered || before.startStep !== after.startStep) && { start_step_id: Math.max(1, start) }),
        ...(job_name !== undefined && { new_name: job_name }),
    };
    return [
        ...steps,
        ...scheduleCalls(job, before.schedules, after.schedules),
        // Last, since it may rename the job.
        ...(isEmpty(changed) ? [] : [{ does: "change", procedure: "sp_update_job", values: { ...job, ...changed } } as const]),
    ];
}
