import type { WorkerReply, WorkerRequest } from "../workerClient.ts";
import type { Fold } from "./folds.ts";
import type { Dialect } from "./grammars/index.ts";

/** Rows count from 0, and the last one is included. */
export type Question = { dialect: Dialect } & ({ ask: "folds" } | { ask: "tokens"; firstRow: number; lastRow: number });
export type Answer = Fold[] | Uint32Array;
export type TreeRequest = WorkerRequest<Question>;
export type TreeReply = WorkerReply<Answer>;
