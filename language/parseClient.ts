import type { ScriptError } from "../grammars/common/parse.ts";
import type { DialectId } from "../grammars/dialects.ts";
import { engines } from "./engines.ts";
import type { Answer, Question } from "./parseMessages.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";
import { createWorkerClient, type ScriptWorker, type WorkerClient } from "./workerClient.ts";

export type { DialectId } from "../grammars/dialects.ts";
export type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** Asks a dialect's parser about scripts without keeping the caller's thread busy. Null is the answer about a text that has been overtaken. */
export interface ParseClient extends Omit<WorkerClient<Question, Answer>, "ask"> {
    errorsOf(document: string): Promise<ScriptError[] | null>;
    /** The variables, cursors and table variables in scope at an offset. Only T-SQL scripts are read for them. */
    declarationsAt(document: string, offset: number): Promise<ScopedDeclarations | null>;
}

const nameOf = (dialect: DialectId): string =>
    Object.values(engines).find((engine) => "parser" in engine && engine.parser === dialect)!.languageName;

const startParseWorker = (dialect: DialectId): ScriptWorker =>
    new Worker(new URL("./parseWorker.ts", import.meta.url), { type: "module", name: dialect });

/** How long the worker may keep silent (ms). The first large batch of a session can take seconds. */
const patience = 30_000;

export function createParseClient(dialect: DialectId, start = startParseWorker, longestSilence = patience): ParseClient {
    const { ask, ...client } = createWorkerClient<Question, Answer>(
        `The ${nameOf(dialect)} parser`,
        () => start(dialect),
        longestSilence,
        longestSilence / 10,
    );
    return {
        ...client,
        errorsOf: (document) => ask(document, { ask: "errors" }) as Promise<ScriptError[] | null>,
        declarationsAt: (document, offset) => ask(document, { ask: "declarations", offset }) as Promise<ScopedDeclarations | null>,
    };
}
