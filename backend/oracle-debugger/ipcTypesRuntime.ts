import type { UnitName } from "./ipcTypesSession.ts";

export interface DebugFrame {
    /** From 0, which is where the program stands. */
    frameNumber: number;
    /** "BOOKING.BOOK_MONTH" */
    programName: string;
    programOwner: string;
    lineNumber: number;
    /** Missing for the call that the debugger has made. */
    unit?: UnitName;
}

/** How the back end finds a variable again while the program stands where it does. */
export type VariablePlace =
    | { in: "frame"; slot: number; tag: string }
    | { in: "type"; type: bigint; field: bigint; tag: string }
    | { in: "object"; object: bigint; field: bigint; tag: string }
    | { in: "array"; object: bigint; index: number; tag: string };

export interface DebugVariable {
    name: string;
    /** What a record says of itself is empty; null is NULL. */
    value: string | null;
    type: string;
    scope: "parameter" | "local" | "package" | "part";
    place: VariablePlace;
    /** What it consists of; a collection knows of how many. */
    parts?: { is: "record" | "collection"; object: bigint; count?: number };
}

export interface DebugMessage {
    type: "output" | "info" | "error";
    content: string;
}

/** What the back end tells of a program that is being debugged; each time all of it. */
export interface DebugProgress {
    debugState: "starting" | "running" | "stopped";
    /** How often it has stopped. */
    stops: number;
    /** From 0; empty unless it is stopped. */
    callStack: DebugFrame[];
    /** Those of the first frame. */
    variables: DebugVariable[];
    /** The condition that was true. */
    condition?: string;
    /** Why a condition could not be decided, which stops the program, too. */
    problem?: string;
    /** Where breakpoints really are, by their ids; null where nothing can stop. Unknown ones are missing. */
    lines: Record<number, number | null>;
}

export type Step =
    /** To the next breakpoint or the end. */
    "on" | "over" | "into" | "out" | { to: { unit: UnitName; line: number } };
