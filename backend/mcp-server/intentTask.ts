// Tells what statements will do. A parser has some megabytes of code and is slow at first, so the process stays.
import type { EngineId } from "../../language/engines.ts";
import { intentOf, type StatementIntent } from "../../language/statementIntent.ts";
import type { Task } from "../processes/tasks.ts";

export interface IntentOrder {
    id: number;
    text: string;
    engine: EngineId;
}

export interface IntentReport {
    id: number;
    intent: StatementIntent;
}

const task: Task<IntentOrder, IntentReport> =
    (report) =>
    async ({ id, text, engine }) =>
        report({ id, intent: await intentOf(text, engine) });

export default task;
