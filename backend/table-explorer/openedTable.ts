import type { EngineId } from "../../language/engines.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { TablePlace, TableShape } from "./requests.ts";

/** A table with all that is needed to write statements for it. */
export interface KnownTable {
    engine: EngineId;
    place: TablePlace;
    shape: TableShape;
}

/** A table during one request, with the session that answers questions about it. */
export interface OpenedTable extends KnownTable {
    session: BackendSession;
    /** Aborts when the request is cancelled. */
    signal: AbortSignal;
}
