import type { DebugFrame, DebugMessage, DebugProgress, DebugVariable } from "../../backend/oracle-debugger/ipcTypesRuntime.ts";
import type { Breakpoint } from "../../backend/oracle-debugger/ipcTypesSession.ts";

/** The state of a program that is being debugged, for use outside the debugger. */
export interface PlSqlDebugSnapshot {
    debugState: DebugProgress["debugState"];
    /**
     * The line of the first frame in the call stack, or undefined if the stack is empty.
     */
    currentLine: number | undefined;
    callStack: Pick<DebugFrame, "frameNumber" | "programName" | "programOwner" | "lineNumber">[];
    variables: Pick<DebugVariable, "name" | "value" | "type" | "scope">[];
    breakpoints: Pick<Breakpoint, "line" | "enabled" | "condition">[];
    /** The program's output. */
    messages: string[];
}

/** The state of a debugger tab at one moment. */
export interface DebuggerMoment {
    /**
     * Unlike a snapshot, a moment can be idle.
     */
    debugState: "idle" | DebugProgress["debugState"];
    callStack: readonly DebugFrame[];
    variables: readonly DebugVariable[];
    messages: readonly DebugMessage[];
}

export function plSqlDebugSnapshot(moment: DebuggerMoment | undefined, breakpoints: readonly Breakpoint[]): PlSqlDebugSnapshot | undefined {
    // After this check the state can't be "idle", which the snapshot's type doesn't provide for.
    if (!moment || moment.debugState === "idle") {
        return undefined;
    }
    const { debugState, callStack, variables, messages } = moment;
    return {
        debugState,
        currentLine: callStack[0]?.lineNumber,
        callStack: callStack.map(({ frameNumber, programName, programOwner, lineNumber }) => ({
            frameNumber,
            programName,
            programOwner,
            lineNumber,
        })),
        variables: variables.map(({ name, value, type, scope }) => ({ name, value, type, scope })),
        breakpoints: breakpoints.map(({ line, enabled, condition }) => ({ line, enabled, condition })),
        messages: messages.flatMap(({ type, content }) => (type === "output" ? [content] : [])),
    };
}

/** A text for a ticket or a colleague. */
export const snapshotText = ({ callStack, variables }: PlSqlDebugSnapshot): string =>
    [
        ...callStack.map(({ programOwner, programName, lineNumber }) => `${programOwner}.${programName}, line ${lineNumber}`),
        "",
        ...variables.map(({ name, value, type }) => `${name} = ${value ?? "NULL"} (${type})`),
    ].join("\n");
