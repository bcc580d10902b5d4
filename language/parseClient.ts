import type { ScriptError } from "../grammars/common/parse.ts";
import type { Answer, Question } from "./parseMessages.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";
import { createWorkerClient, type ScriptWorker, type WorkerClient } from "./workerClient.ts";

export type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** Asks the parser about scripts without keeping the caller's thread busy. Null is the answer about a text that has been overtaken. */
export interface ParseClient extends Omit<WorkerClient<Question, Answer>, "ask"> {
    errorsOf(document: string): Promise<ScriptError[] | null>;
    /** The variables, cursors and table variables in scope at an offset. */
    declarationsAt(document: string, offset: number): Promise<ScopedDeclarations | null>;
}

const startParseWorker = (): ScriptWorker => new Worker(new URL("./parseWorker.ts", import.meta.url), { type: "module" });

/** How long the worker may keep silent (ms). The first large batch of a session can take seconds. */
const patience = 30_000;

export function createParseClient(start = startParseWorker, longestSilence = patience): ParseClient {
    const { ask, ...client } = createWorkerClient<Question, Answer>("The T-SQL parser", start, longestSilence);
    return {
        ...client,
        errorsOf: (document) => ask(document, { ask: "errors" }) as Promise<ScriptError[] | null>,
        declarationsAt: (document, offset) => ask(document, { ask: "declarations", offset }) as Promise<ScopedDeclarations | null>,
    };
}
