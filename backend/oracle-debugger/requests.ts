/*
 * Maps the debugger's requests to channel names. `as const` keeps the names as literal types, and
 * `satisfies` lets the compiler check the map against the request types without widening it.
 */
import type { Channels } from "../../desktop/requests.ts";
import type { OracleDebuggerRequests } from "./ipcTypes.ts";

export const ORACLE_DEBUGGER_CHANNELS = {
    units: "oracleDebugger:units",
    source: "oracleDebugger:source",
    debug: "oracleDebugger:debug",
    go: "oracleDebugger:go",
    setBreakpoints: "oracleDebugger:setBreakpoints",
    variables: "oracleDebugger:variables",
    parts: "oracleDebugger:parts",
    change: "oracleDebugger:change",
} as const satisfies Channels<OracleDebuggerRequests>;

/** How many elements of a collection are read at a time. */
export const partsAtOnce = 100;
