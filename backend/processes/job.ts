import { errorOf } from "../../desktop/openQuestions.ts";
import type { Failure } from "../../desktop/requests.ts";
import type { Processes } from "./processes.ts";
import type { OrderOf, ReportOf, Task, TaskName } from "./tasks.ts";

/** What a process tells that does one thing and ends. */
export type JobReport<Part, Answer> = { part: Part } | { answer: Answer } | { failure: Failure };

/** What ends it before its time. */
const cancel = "cancel";
/** How long it may take to leave nothing behind (ms), unless it has more to take back. */
const usualPatience = 500;

/** The task of such a process. `send` settles when the part has left; `signal` aborts when the answer is no longer wanted. */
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

/** Has a process of its own do something, and ends it when `signal` aborts. */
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
        throw new Error(`The process for this ended unexpectedly: ${how}.`);
    }
    if ("failure" in outcome) {
        throw errorOf(outcome.failure);
    }
    return outcome.answer as AnswerOf<ReportOf<Name>>;
}
