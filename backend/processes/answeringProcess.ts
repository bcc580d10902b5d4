// Requests to a process that keeps running, unlike that of a job. Its task is a table of functions.
import { failureOf } from "../../desktop/handlers.ts";
import { OpenQuestions } from "../../desktop/openQuestions.ts";
import type { Answer } from "../../desktop/requests.ts";
import type { Processes, TaskProcess } from "./processes.ts";
import type { OrderOf, Task, TaskName } from "./tasks.ts";

type Works<Names> = { [Name in keyof Names]: (...given: never[]) => unknown };

export interface Question {
    id: number;
    work: string;
    given: unknown[];
}

/** Creates the task of such a process. `around` can add information to an error. */
export const answeringTask =
    <Names extends Works<Names>>(
        works: Names,
        around: (given: unknown[], answer: () => Promise<unknown>) => Promise<unknown> = (_, answer) => answer(),
    ): Task<Question, "ready" | Answer> =>
    (report) => {
        void report("ready");
        return async ({ id, work, given }) => {
            try {
                const answer = async (): Promise<unknown> => works[work as keyof Names](...(given as never[]));
                await report({ id, answer: await around(given, answer) });
            } catch (error) {
                await report({ id, failure: failureOf(error) });
            }
        };
    };

interface Limits<Names> {
    /** How long one answer may take (ms). */
    patience: number;
    /** How long the process is kept without work (ms). */
    longestRest: number;
    /** Creates the error that the caller gets after that time. */
    silence: (work: keyof Names, given: unknown[]) => Error;
    /** A function that is never interrupted: the process only ends when it has finished. */
    finishes?: keyof Names;
}

export type AskProcess<Names extends Works<Names>> = <Work extends keyof Names & string>(
    work: Work,
    ...given: Parameters<Names[Work]>
) => Promise<Awaited<ReturnType<Names[Work]>>>;

interface Worker {
    process: TaskProcess<Question>;
    questions: OpenQuestions;
    /** A timeout for each open request. */
    alarms: Set<NodeJS.Timeout>;
}

type AnsweringTaskName = { [Name in TaskName]: OrderOf<Name> extends Question ? Name : never }[TaskName];

/** Sends requests to such a process, which starts with the first one. If it stops answering, further requests go to a new process. */
export function createAnsweringProcess<Names extends Works<Names>>(
    processes: Processes,
    task: AnsweringTaskName,
    { patience, longestRest, silence, finishes }: Limits<Names>,
): AskProcess<Names> {
    let current: Worker | undefined;

    /** Lets the process finish its open requests, and then ends it. */
    function retire(worker: Worker): void {
        if (current === worker) {
            current = undefined;
        }
        if (worker.questions.size === 0) {
            worker.process.kill();
        }
    }

    function start(): Worker {
        const rest = setTimeout(() => retire(worker), longestRest).unref();
        const alarms: Worker["alarms"] = new Set();
        const questions = new OpenQuestions();
        const started = processes.start(task, (report) => {
            if (report === "ready") {
                // The time until the process has started doesn't count.
                alarms.forEach((alarm) => alarm.refresh());
                return;
            }
            questions.take(report);
            rest.refresh();
            if (current !== worker) {
                retire(worker);
            }
        });
        const worker: Worker = { process: started, questions, alarms };
        void whenEnded(worker, rest);
        return worker;
    }

    async function whenEnded(worker: Worker, rest: NodeJS.Timeout): Promise<void> {
        const how = await worker.process.ended;
        clearTimeout(rest);
        retire(worker);
        worker.questions.fail(new Error(`The process for this task ended unexpectedly: ${how}.`));
    }

    return (work, ...given) =>
        new Promise((resolve, reject) => {
            const worker = (current ??= start());
            const { id, answer } = worker.questions.add<never>();
            const alarm = setTimeout(() => {
                worker.alarms.delete(alarm);
                if (work !== finishes) {
                    worker.questions.drop(id);
                }
                retire(worker);
                reject(silence(work, given));
            }, patience);
            worker.alarms.add(alarm);
            const settled = (): void => {
                clearTimeout(alarm);
                worker.alarms.delete(alarm);
            };
            answer.finally(settled).then(resolve, reject);
            worker.process.order({ id, work, given });
        });
}
