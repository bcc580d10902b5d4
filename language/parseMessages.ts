import type { ScriptError } from "../grammars/common/parse.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";
import type { WorkerReply, WorkerRequest } from "./workerClient.ts";

/** What the window asks of the parse worker. */
export type Question = { ask: "errors" } | { ask: "declarations"; offset: number };
export type Answer = ScriptError[] | ScopedDeclarations;
export type ParseRequest = WorkerRequest<Question>;
export type ParseReply = WorkerReply<Answer>;
