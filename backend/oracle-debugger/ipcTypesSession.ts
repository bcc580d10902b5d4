/** A stored program, by its names in the database. For a package this is the body, which has the lines that run. */
export interface UnitName {
    owner: string;
    name: string;
}

export interface RoutineArgument {
    name: string;
    mode: "in" | "in/out" | "out";
    /** The type as it is written in a declaration; undefined if the database doesn't store a name for it. */
    type: string | undefined;
    isOptional: boolean;
}

export interface DebuggedRoutine {
    /** Empty if the program itself is a routine. */
    name: string;
    /** Distinguishes routines with the same name. */
    overload: string;
    arguments: RoutineArgument[];
    /** The return value of a function, with its type as it is written in a declaration. */
    returns?: { type: string | undefined };
}

export interface UnitSource {
    /** The text, with the same line numbers as in the database. Empty if the login may not see it. */
    text: string;
    /** The routines that can be called from outside. */
    routines: DebuggedRoutine[];
}

export interface Breakpoint {
    /** The window's ID for the breakpoint. */
    id: number;
    unit: UnitName;
    /** Starts at 1. */
    line: number;
    enabled: boolean;
    /** The program only stops if the condition is true. */
    condition?: string;
}

export interface DebugStart {
    connection: string;
    unit: UnitName;
    /** The routine in which the program stops first if there are no breakpoints. */
    routine: string;
    /** The PL/SQL block that calls the routine. */
    call: string;
    breakpoints: Breakpoint[];
    /** Whether to commit the routine's changes once it has ended without an error. Otherwise they are rolled back. */
    keepsChanges: boolean;
    /** Addresses from which calls are accepted, besides the database's own. */
    callers: string[];
}
