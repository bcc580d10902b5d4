/** A stored program, by the names that the database keeps. Of a package its body is meant, which has the lines that run. */
export interface UnitName {
    owner: string;
    name: string;
}

export interface RoutineArgument {
    name: string;
    mode: "in" | "in/out" | "out";
    /** As a variable for it is declared; none where the database keeps no name for its type. */
    type: string | undefined;
    isOptional: boolean;
}

export interface DebuggedRoutine {
    /** Empty for a program that is a routine itself. */
    name: string;
    /** Tells routines of the same name apart. */
    overload: string;
    arguments: RoutineArgument[];
    /** What a function returns, declared as a variable. */
    returns?: { type: string | undefined };
}

export interface UnitSource {
    /** Its lines are those that the database counts. Empty where the login may not see it. */
    text: string;
    /** Those that can be called from outside. */
    routines: DebuggedRoutine[];
}

export interface Breakpoint {
    /** The window's own number for it. */
    id: number;
    unit: UnitName;
    /** From 1. */
    line: number;
    enabled: boolean;
    /** Stops only where it is true. */
    condition?: string;
}

export interface DebugStart {
    connection: string;
    unit: UnitName;
    /** Where it stops first if there is no breakpoint. */
    routine: string;
    /** The PL/SQL block that calls the routine. */
    call: string;
    breakpoints: Breakpoint[];
    /** Commits what the routine has changed, once it has ended in good order. Otherwise that is taken back. */
    keepsChanges: boolean;
    /** Addresses besides the database's own ones whose call is taken. */
    callers: string[];
}
