import type { Findings } from "./checks/checkedScript.ts";
import type { Completion, Meaning } from "./completion/index.ts";
import { engines, type EngineId } from "./engines.ts";
import type { Answer, Question } from "./parseMessages.ts";
import type { Span } from "./reader/index.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";
import { createWorkerClient, type ScriptWorker, type WorkerClient } from "./workerClient.ts";

export type { Findings } from "./checks/checkedScript.ts";
export type { Completion, Meaning, Offer } from "./completion/index.ts";
export type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/**
 * Asks an engine's parser about scripts without blocking the caller's thread. The answer is null if the text has changed in the meantime.
 */
export interface ParseClient extends Omit<WorkerClient<Question, Answer>, "ask"> {
    check(document: string): Promise<Findings | null>;
    /** Returns what can be typed at an offset. */
    completionAt(document: string, offset: number): Promise<Completion | null>;
    /** Returns what the name at an offset refers to, or null if the script doesn't show that. */
    meaningAt(document: string, offset: number): Promise<Meaning | null>;
    /** Returns the statement that runs if only the one at an offset is to run. */
    statementAt(document: string, offset: number): Promise<Span | null>;
    /** Returns the variables, cursors and table variables in scope at an offset. Only T-SQL supports this. */
    declarationsAt(document: string, offset: number): Promise<ScopedDeclarations | null>;
}

const newWorker = (engine: EngineId): ScriptWorker =>
    new Worker(new URL("./parseWorker.ts", import.meta.url), { type: "module", name: engine });

/** Workers that are warming up for a script that may be opened, or `inUse` for engines with an open script. */
const workers = new Map<EngineId, ScriptWorker | "inUse">();

/** In milliseconds. A parser uses about 50 MB. */
const longestWait = 300_000;

/** Loads and warms up an engine's parser for a script that is likely to be opened. */
export function prepareParser(engine: EngineId): void {
    // SQLite has no parser, so its worker starts at once.
    if (engine === "sqlite" || workers.has(engine)) {
        return;
    }
    const worker = newWorker(engine);
    workers.set(engine, worker);
    function giveUp(): void {
        if (workers.get(engine) === worker) {
            workers.delete(engine);
            worker.terminate();
        }
    }
    // The script then starts another worker and reports the failure.
    worker.addEventListener("error", giveUp);
    setTimeout(giveUp, longestWait);
}

function startParseWorker(engine: EngineId): ScriptWorker {
    const prepared = workers.get(engine);
    const worker = prepared === undefined || prepared === "inUse" ? newWorker(engine) : prepared;
    workers.set(engine, "inUse");
    return {
        postMessage: (message: unknown) => worker.postMessage(message),
        addEventListener: worker.addEventListener.bind(worker),
        terminate() {
            worker.terminate();
            workers.delete(engine);
        },
    };
}

/** How long the worker may be silent, in milliseconds. The first large batch of a session can take seconds. */
const patience = 30_000;

export function createParseClient(engine: EngineId, start = startParseWorker, longestSilence = patience): ParseClient {
    const { ask, ...client } = createWorkerClient<Question, Answer>(
        `The ${engines[engine].languageName} parser`,
        () => start(engine),
        longestSilence,
        longestSilence / 10,
    );
    return {
        ...client,
        check: (document) => ask(document, { ask: "findings" }) as Promise<Findings | null>,
        completionAt: (document, offset) => ask(document, { ask: "completion", offset }) as Promise<Completion | null>,
        meaningAt: (document, offset) => ask(document, { ask: "meaning", offset }) as Promise<Meaning | null>,
        statementAt: (document, offset) => ask(document, { ask: "statement", offset }) as Promise<Span | null>,
        declarationsAt: (document, offset) => ask(document, { ask: "declarations", offset }) as Promise<ScopedDeclarations | null>,
    };
}
