import type { EngineId } from "../../language/engines.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { TablePlace, TableShape } from "./requests.ts";

/** A table with everything needed to write statements for it. */
export interface KnownTable {
    engine: EngineId;
    place: TablePlace;
    shape: TableShape;
}

/** A table during a request, with the session for its queries. */
export interface OpenedTable extends KnownTable {
    session: BackendSession;
    /** Aborts when the request is cancelled. */
    signal: AbortSignal;
}
