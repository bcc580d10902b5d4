import type { Breakpoint, UnitName } from "../../backend/oracle-debugger/ipcTypesSession.ts";

/** The state of a debugger tab that is saved for the next start. */
export interface DebuggerState {
    connection: string;
    /** The schema whose programs are offered. */
    database?: string;
    /** The program to call. */
    unit?: UnitName;
    /** The program's routine to call, by `routineKey`. */
    routine?: string;
    /** The values of the arguments, by name. */
    values: Record<string, string>;
    /** The user's own call, instead of the one created from the arguments. */
    call?: string;
    keepsChanges: boolean;
    breakpoints: Breakpoint[];
    /** Addresses from which calls are accepted, besides the database's own. */
    callers: string[];
}

export const isSameUnit = (one: UnitName | undefined, other: UnitName | undefined): boolean =>
    one?.owner === other?.owner && one?.name === other?.name;

const isText = (value: unknown): value is string => typeof value === "string";

function readUnit(stored: unknown): UnitName | undefined {
    const { owner, name } = (stored ?? {}) as Partial<Record<keyof UnitName, unknown>>;
    return isText(owner) && isText(name) ? { owner, name } : undefined;
}

function readBreakpoint(stored: unknown): Breakpoint[] {
    const { id, unit: of, line, enabled, condition } = (stored ?? {}) as Partial<Record<keyof Breakpoint, unknown>>;
    const unit = readUnit(of);
    return unit && typeof id === "number" && typeof line === "number"
        ? [{ id, unit, line, enabled: enabled !== false, ...(isText(condition) && { condition }) }]
        : [];
}

const listOf = (stored: unknown): unknown[] => (Array.isArray(stored) ? stored : []);

export function restoreDebugger(stored: unknown): DebuggerState {
    const {
        connection,
        database,
        unit: of,
        routine,
        values,
        call,
        keepsChanges,
        breakpoints,
        callers,
    } = (stored ?? {}) as Partial<Record<keyof DebuggerState, unknown>>;
    const unit = readUnit(of);
    return {
        connection: isText(connection) ? connection : "",
        ...(isText(database) && { database }),
        ...(unit && { unit }),
        ...(isText(routine) && { routine }),
        values: Object.fromEntries(Object.entries(values ?? {}).filter(([, value]) => isText(value))),
        ...(isText(call) && { call }),
        keepsChanges: keepsChanges === true,
        breakpoints: listOf(breakpoints).flatMap(readBreakpoint),
        callers: listOf(callers).filter(isText),
    };
}

/** Removes the breakpoint from a line, or sets one there. */
export function toggleBreakpoint(breakpoints: readonly Breakpoint[], unit: UnitName, line: number): Breakpoint[] {
    const rest = breakpoints.filter((one) => one.line !== line || !isSameUnit(one.unit, unit));
    // A late answer about a breakpoint that was just removed would move a new one with the same ID.
    const id = Math.max(Date.now(), ...breakpoints.map((one) => one.id + 1));
    return rest.length < breakpoints.length ? rest : [...rest, { id, unit, line, enabled: true }];
}

/** Moves breakpoints to lines where the program can stop. If two end up on the same line, one is dropped. */
export function moveBreakpoints(breakpoints: readonly Breakpoint[], lines: Record<number, number | null>): Breakpoint[] {
    const moved = breakpoints.map((one) => ({ ...one, line: lines[one.id] ?? one.line }));
    return moved.filter((one, at) => moved.findIndex((other) => other.line === one.line && isSameUnit(other.unit, one.unit)) === at);
}
