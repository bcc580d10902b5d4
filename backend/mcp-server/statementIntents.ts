import type { EngineId } from "../../language/engines.ts";
import type { NamesInCode } from "../../language/namesInCode.ts";
import type { StatementIntent } from "../../language/statementIntent.ts";
import { createAnsweringProcess } from "../processes/answeringProcess.ts";
import type { Processes } from "../processes/processes.ts";
import type { IntentWorks } from "./intentTask.ts";

export interface StatementIntents {
    /** A text that can't be told counts as one that may do anything. */
    intentOf(text: string, engine: EngineId): Promise<StatementIntent>;
    /** Nothing for a text that can't be read for sure. */
    namesIn(text: string, engine: EngineId): Promise<NamesInCode | undefined>;
}

/** How long its process is kept without work (ms), and how long one text may take. */
const longestRest = 5 * 60_000;
const patience = 20_000;

export function createStatementIntents(processes: Processes): StatementIntents {
    const ask = createAnsweringProcess<IntentWorks>(processes, "statementIntent", {
        patience,
        longestRest,
        silence: () => new Error("This text can't be told."),
    });
    return {
        intentOf: (text, engine) => ask("intentOf", text, engine).catch(() => ({ statements: [text] })),
        namesIn: (text, engine) => ask("namesIn", text, engine).catch(() => undefined),
    };
}
