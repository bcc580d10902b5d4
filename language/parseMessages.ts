/*
 * Types the messages between the window and the parse worker, with a question going out in a
 * request and an answer coming back in a reply.
 */
import type { Findings } from "./checks/checkedScript.ts";
import type { Completion, Meaning } from "./completion/index.ts";
import type { Span } from "./reader/index.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";
import type { WorkerReply, WorkerRequest } from "./workerClient.ts";

/** A question from the window to the parse worker. */
export type Question = { ask: "findings" } | { ask: "declarations" | "completion" | "meaning" | "statement"; offset: number };
/**
 * The client casts an answer to the type that fits its question, so a new kind needs the same
 * pairing on both sides.
 */
export type Answer = Findings | ScopedDeclarations | Completion | Meaning | Span;
export type ParseRequest = WorkerRequest<Question>;
export type ParseReply = WorkerReply<Answer>;
