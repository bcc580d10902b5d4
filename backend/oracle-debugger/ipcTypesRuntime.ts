import type { UnitName } from "./ipcTypesSession.ts";

export interface DebugFrame {
    /** 0 is the frame in which the program is stopped. */
    frameNumber: number;
    /** "BOOKING.BOOK_MONTH" */
    programName: string;
    programOwner: string;
    lineNumber: number;
    /** Missing for the call that the debugger has made. */
    unit?: UnitName;
}

/** How the back end finds a variable again, as long as the program stays where it is. */
export type VariablePlace =
    | { in: "frame"; slot: number; tag: string }
    | { in: "type"; type: bigint; field: bigint; tag: string }
    | { in: "object"; object: bigint; field: bigint; tag: string }
    | { in: "array"; object: bigint; index: number; tag: string };

export interface DebugVariable {
    name: string;
    /** Empty for a record; null is NULL. */
    value: string | null;
    type: string;
    scope: "parameter" | "local" | "package" | "part";
    place: VariablePlace;
    /** Set if the value has parts. Collections have a `count`. */
    parts?: { is: "record" | "collection"; object: bigint; count?: number };
}

export interface DebugMessage {
    type: "output" | "info" | "error";
    content: string;
}

/** The complete state of a debugged program, sent with each change. */
export interface DebugProgress {
    debugState: "starting" | "running" | "stopped";
    /** How many times the program has stopped. */
    stops: number;
    /** Starts with frame 0. Empty unless the program is stopped. */
    callStack: DebugFrame[];
    /** The variables of the first frame. */
    variables: DebugVariable[];
    /** The condition that stopped the program. */
    condition?: string;
    /** Why a condition could not be evaluated. This also stops the program. */
    problem?: string;
    /** The actual lines of breakpoints, by ID; null if the program can't stop there. Unknown ones are missing. */
    lines: Record<number, number | null>;
}

export type Step =
    /** To the next breakpoint or the end. */
    "on" | "over" | "into" | "out" | { to: { unit: UnitName; line: number } };
