import type { NamesInCode } from "../../../language/namesInCode.ts";
import type { EngineId } from "../../../language/engines.ts";
import type { QueryCode } from "../../../language/statementIntent.ts";
import type { BackendSession } from "../../sessions/backendSession.ts";

/** What a judge asks with. */
export interface JudgeSurroundings {
    /** A session with the assistant's login. */
    session: BackendSession;
    /** Reads the text of a routine or a view, in another process. */
    namesIn: (text: string, engine: EngineId) => Promise<NamesInCode | undefined>;
    signal: AbortSignal;
}

/**
 * Answers why a query can't run unasked, in whole sentences: "It calls pg_terminate_backend." None, when it changes nothing, keeps nobody
 * waiting and gives away no password. Whatever isn't known for sure is a reason.
 */
export type Judge = (query: QueryCode, surroundings: JudgeSurroundings) => Promise<string[]>;
