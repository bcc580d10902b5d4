import type { NamesInCode } from "../../../language/namesInCode.ts";
import type { EngineId } from "../../../language/engines.ts";
import type { QueryCode } from "../../../language/statementIntent.ts";
import type { BackendSession } from "../../sessions/backendSession.ts";

/** What a judge can use for its decision. */
export interface JudgeSurroundings {
    /** A session with the assistant's login. */
    session: BackendSession;
    /** Finds the names in the text of a routine or a view, in another process. */
    namesIn: (text: string, engine: EngineId) => Promise<NamesInCode | undefined>;
    signal: AbortSignal;
}

/**
 * Returns the reasons why a query can't run without asking, in complete sentences: "It calls pg_terminate_backend." Returns none if the
 * query changes nothing, blocks nobody and reveals no password. Anything uncertain is a reason.
 */
export type Judge = (query: QueryCode, surroundings: JudgeSurroundings) => Promise<string[]>;
