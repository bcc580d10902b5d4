import type { Lasting } from "../../desktop/requests.ts";
import type { Readiness } from "./ipcTypesExtensions.ts";
import type { DebugMessage, DebugProgress, DebugVariable, Step, VariablePlace } from "./ipcTypesRuntime.ts";
import type { Breakpoint, DebugStart, UnitName, UnitSource } from "./ipcTypesSession.ts";

/** Either the program never started, or it has ended. */
export type DebugEnd =
    | { lacks: Readiness }
    | {
          messages: DebugMessage[];
          /** What happened to the routine's changes. Unknown if the connection ended during the commit. */
          changes: "none" | "kept" | "taken back" | "unknown";
      };

/**
 * `run` is the window's ID for a debugged program: the ID of a tab. `stop` is the number of the stop that the window shows
 * (`DebugProgress.stops`). Requests with the number of an earlier stop are refused, since the places of variables are no longer valid.
 */
export interface OracleDebuggerRequests {
    /** The programs in a schema that can be called. */
    units: (connection: string, database?: string) => UnitName[];
    source: (connection: string, unit: UnitName) => UnitSource;
    /**
     * Debugs until the program has ended. Cancelling the request or closing the window stops the program. Its changes are rolled back
     * unless they have been committed.
     */
    debug: (run: string, start: DebugStart) => Lasting<DebugProgress, DebugEnd>;
    /** Continues a stopped program. */
    go: (run: string, step: Step) => void;
    setBreakpoints: (run: string, breakpoints: Breakpoint[]) => void;
    variables: (run: string, stop: number, frame: number) => DebugVariable[];
    /** The parts of a record or a collection. For a collection, those from an index on. */
    parts: (run: string, stop: number, parts: NonNullable<DebugVariable["parts"]>, from: number) => DebugVariable[];
    /** An empty text is NULL. */
    change: (run: string, stop: number, frame: number, place: VariablePlace, value: string) => void;
}
