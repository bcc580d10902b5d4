// Questions to a process that stays, in which it differs from a job's. Its task is a table of functions that answer them.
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

/** The task of such a process. `around` may say more of an error. */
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
    /** What the asker gets when that time is over. */
    silence: (work: keyof Names, given: unknown[]) => Error;
    /** What is never broken off half-way: the process ends when the answer has come after all. */
    finishes?: keyof Names;
}

export type AskProcess<Names extends Works<Names>> = <Work extends keyof Names & string>(
    work: Work,
    ...given: Parameters<Names[Work]>
) => Promise<Awaited<ReturnType<Names[Work]>>>;

interface Worker {
    process: TaskProcess<Question>;
    questions: OpenQuestions;
    /** One for each question: it goes off when there was no answer for too long. */
    alarms: Set<NodeJS.Timeout>;
}

type AnsweringTaskName = { [Name in TaskName]: OrderOf<Name> extends Question ? Name : never }[TaskName];

/** Asks such a process, which starts with the first question. One that is silent gets no further ones: others are answered by a new process. */
export function createAnsweringProcess<Names extends Works<Names>>(
    processes: Processes,
    task: AnsweringTaskName,
    { patience, longestRest, silence, finishes }: Limits<Names>,
): AskProcess<Names> {
    let current: Worker | undefined;

    /** It ends when what it still has to do is done. */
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
                // The time that its own start has taken doesn't count.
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
        worker.questions.fail(new Error(`The process for this ended unexpectedly: ${how}.`));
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
