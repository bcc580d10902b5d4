import type { EngineId } from "../../language/engines.ts";
import type { StatementIntent } from "../../language/statementIntent.ts";
import type { Processes, TaskProcess } from "../processes/processes.ts";
import type { IntentOrder } from "./intentTask.ts";

/** How long its process is kept without work (ms), and how long one text may take. */
const longestRest = 5 * 60_000;
const patience = 20_000;

/** A text that can't be told counts as one that may do anything. */
export function createStatementIntents(processes: Processes): (text: string, engine: EngineId) => Promise<StatementIntent> {
    let current: TaskProcess<IntentOrder> | undefined;
    let rest: NodeJS.Timeout | undefined;
    let lastId = 0;
    const waiting = new Map<number, (intent: StatementIntent) => void>();

    async function start(): Promise<void> {
        const started = processes.start("statementIntent", ({ id, intent }) => waiting.get(id)?.(intent));
        current = started;
        await started.ended;
        if (current === started) {
            current = undefined;
        }
    }

    return (text, engine) => {
        if (!current) {
            void start();
        }
        const asked = current!;
        const id = ++lastId;
        clearTimeout(rest);
        return new Promise((resolve) => {
            const unknown = (): void => settle({ isQuery: false });
            const silent = setTimeout(() => {
                asked.kill();
                unknown();
            }, patience);
            const settle = (intent: StatementIntent): void => {
                clearTimeout(silent);
                waiting.delete(id);
                if (waiting.size === 0) {
                    clearTimeout(rest);
                    rest = setTimeout(() => current?.kill(), longestRest).unref();
                }
                resolve(intent);
            };
            waiting.set(id, settle);
            asked.order({ id, text, engine });
            void asked.ended.then(unknown);
        });
    };
}
