import { createWorkerClient, type ScriptWorker, type WorkerClient } from "../workerClient.ts";
import type { Fold } from "./folds.ts";
import type { Dialect } from "./grammars/index.ts";
import type { Answer, Question } from "./messages.ts";

export type { Dialect } from "./grammars/index.ts";

/** Reads folds and tokens from the syntax trees of scripts. Returns null if the text has changed in the meantime. */
export interface TreeClient extends Omit<WorkerClient<Question, Answer>, "ask"> {
    foldsOf(document: string, dialect: Dialect): Promise<Fold[] | null>;
    /** The tokens on the rows from the first to the last, as `TokenWriter` lists them. */
    tokensOf(document: string, dialect: Dialect, firstRow: number, lastRow: number): Promise<Uint32Array | null>;
}

const startTreeWorker = (): ScriptWorker => new Worker(new URL("./treeWorker.ts", import.meta.url), { type: "module" });

/** In milliseconds; the first tree of a megabyte takes about 200. */
const longestSilence = 20_000;

export function createTreeClient(): TreeClient {
    const { ask, ...client } = createWorkerClient<Question, Answer>("The reader of syntax trees", startTreeWorker, longestSilence);
    return {
        ...client,
        foldsOf: (document, dialect) => ask(document, { ask: "folds", dialect }) as Promise<Fold[] | null>,
        tokensOf: (document, dialect, firstRow, lastRow) =>
            ask(document, { ask: "tokens", dialect, firstRow, lastRow }) as Promise<Uint32Array | null>,
    };
}
