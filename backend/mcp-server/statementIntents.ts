import type { EngineId } from "../../language/engines.ts";
import type { NamesInCode } from "../../language/namesInCode.ts";
import type { StatementIntent } from "../../language/statementIntent.ts";
import { createAnsweringProcess } from "../processes/answeringProcess.ts";
import type { Processes } from "../processes/processes.ts";
import type { IntentWorks } from "./intentTask.ts";

export interface StatementIntents {
    /** A text that can't be analysed counts as one that may do anything. */
    intentOf(text: string, engine: EngineId): Promise<StatementIntent>;
    /** Returns undefined if the text can't be read with certainty. */
    namesIn(text: string, engine: EngineId): Promise<NamesInCode | undefined>;
}

/** How long an idle process is kept, and how long one text may take, both in milliseconds. */
const longestRest = 5 * 60_000;
const patience = 20_000;

export function createStatementIntents(processes: Processes): StatementIntents {
    const ask = createAnsweringProcess<IntentWorks>(processes, "statementIntent", {
        patience,
        longestRest,
        silence: () => new Error("This text can't be analysed."),
    });
    return {
        intentOf: (text, engine) =>
            ask("intentOf", text, engine).catch(() => ({
                statements: [text],
                doubt: "Pelquin couldn't analyse this text, so it may do anything.",
            })),
        namesIn: (text, engine) => ask("namesIn", text, engine).catch(() => undefined),
    };
}
