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

/** Asks an engine's parser about scripts without keeping the caller's thread busy. Null is the answer about a text that has been overtaken. */
export interface ParseClient extends Omit<WorkerClient<Question, Answer>, "ask"> {
    check(document: string): Promise<Findings | null>;
    /** What may stand at an offset. */
    completionAt(document: string, offset: number): Promise<Completion | null>;
    /** What the name at an offset stands for; null also if the script doesn't tell. */
    meaningAt(document: string, offset: number): Promise<Meaning | null>;
    /** What runs when somebody at an offset runs one statement. */
    statementAt(document: string, offset: number): Promise<Span | null>;
    /** The variables, cursors and table variables in scope at an offset. Only T-SQL scripts are read for them. */
    declarationsAt(document: string, offset: number): Promise<ScopedDeclarations | null>;
}

const newWorker = (engine: EngineId): ScriptWorker =>
    new Worker(new URL("./parseWorker.ts", import.meta.url), { type: "module", name: engine });

/** The workers that warm up for a script which may be opened, and `inUse` for engines whose scripts have one. */
const workers = new Map<EngineId, ScriptWorker | "inUse">();

/** In milliseconds; a parser holds some 50 MB. */
const longestWait = 300_000;

/** Lets an engine's parser load and warm up for a script that is likely to be opened. */
export function prepareParser(engine: EngineId): void {
    // Nothing parses the SQL of SQLite, so its worker is there at once.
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
    // The script then starts another, and is told what is wrong.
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

/** How long the worker may keep silent (ms). The first large batch of a session can take seconds. */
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
