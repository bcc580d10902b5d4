import type { Lasting } from "../../desktop/requests.ts";
import type { Readiness } from "./ipcTypesExtensions.ts";
import type { DebugMessage, DebugProgress, DebugVariable, Step, VariablePlace } from "./ipcTypesRuntime.ts";
import type { Breakpoint, DebugStart, UnitName, UnitSource } from "./ipcTypesSession.ts";

/** Either it never began, or it has ended. */
export type DebugEnd =
    | { lacks: Readiness }
    | {
          messages: DebugMessage[];
          /** What has become of what the routine changed. Unknown when the connection ended during the commit. */
          changes: "none" | "kept" | "taken back" | "unknown";
      };

/**
 * `run` is the window's own name for a program that it debugs: the id of a tab. `stop` is the number of the stop that the window
 * shows (`DebugProgress.stops`): what it knows of the variables there is refused once the program has gone on.
 */
export interface OracleDebuggerRequests {
    /** Those of the login's own schema that can be called. */
    units: (connection: string) => UnitName[];
    source: (connection: string, unit: UnitName) => UnitSource;
    /** Debugs until the program has ended. The cancel, the window's end and the program's end stop it and take back what it changed. */
    debug: (run: string, start: DebugStart) => Lasting<DebugProgress, DebugEnd>;
    /** Lets a stopped program go on. */
    go: (run: string, step: Step) => void;
    setBreakpoints: (run: string, breakpoints: Breakpoint[]) => void;
    variables: (run: string, stop: number, frame: number) => DebugVariable[];
    /** What a record or a collection consists of, of this from an index on. */
    parts: (run: string, stop: number, parts: NonNullable<DebugVariable["parts"]>, from: number) => DebugVariable[];
    /** An empty text is NULL. */
    change: (run: string, stop: number, frame: number, place: VariablePlace, value: string) => void;
}
