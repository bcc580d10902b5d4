import { errorOf } from "../../desktop/openQuestions.ts";
import type { Failure } from "../../desktop/requests.ts";
import type { Processes } from "./processes.ts";
import type { OrderOf, ReportOf, Task, TaskName } from "./tasks.ts";

/** The messages of a process that runs one job and ends. */
export type JobReport<Part, Answer> = { part: Part } | { answer: Answer } | { failure: Failure };

/** The order that cancels a job. */
const cancel = "cancel";
/** How long a cancelled job may clean up (ms), unless it has more to undo. */
const usualPatience = 500;

/** Creates the task of such a process. `send` settles when the part has been sent; `signal` aborts when the answer is no longer needed. */
export function job<Order, Part, Answer>(
    work: (order: Order, send: (part: Part) => Promise<void>, signal: AbortSignal) => Answer | Promise<Answer>,
): Task<Order | typeof cancel, JobReport<Part, Answer>> {
    const cancelled = new AbortController();
    return (report) => async (order) => {
        if (order === cancel) {
            cancelled.abort();
            return;
        }
        try {
            await report({ answer: await work(order as Order, (part) => report({ part }), cancelled.signal) });
        } catch (error) {
            const { message, name, code } = error as NodeJS.ErrnoException;
            await report({ failure: { message, kind: name, code } });
        }
        process.exit();
    };
}

type JobName = { [Name in TaskName]: ReportOf<Name> extends JobReport<unknown, unknown> ? Name : never }[TaskName];
type PartOf<Report> = Report extends { part: infer Part } ? Part : never;
type AnswerOf<Report> = Report extends { answer: infer Answer } ? Answer : never;

/** Runs a job in a separate process, and ends it when `signal` aborts. */
export async function doJob<Name extends JobName>(
    processes: Processes,
    name: Name,
    order: OrderOf<Name>,
    signal: AbortSignal,
    onPart: (part: PartOf<ReportOf<Name>>) => void = () => {},
    patience = usualPatience,
): Promise<AnswerOf<ReportOf<Name>>> {
    signal.throwIfAborted();
    let outcome: { answer: unknown } | { failure: Failure } | undefined;
    const child = processes.start(name, (report) => {
        if ("part" in report) {
            onPart(report.part as PartOf<ReportOf<Name>>);
        } else {
            outcome = report;
        }
    });
    const end = (): void => {
        child.order(cancel as OrderOf<Name>);
        setTimeout(child.kill, patience).unref();
    };
    signal.addEventListener("abort", end);
    child.order(order);
    const how = await child.ended;
    signal.removeEventListener("abort", end);
    if (!outcome || "failure" in outcome) {
        signal.throwIfAborted();
    }
    if (!outcome) {
        throw new Error(`The process for this task ended unexpectedly: ${how}.`);
    }
    if ("failure" in outcome) {
        throw errorOf(outcome.failure);
    }
    return outcome.answer as AnswerOf<ReportOf<Name>>;
}
