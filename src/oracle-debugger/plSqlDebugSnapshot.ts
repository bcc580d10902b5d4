import type { DebugFrame, DebugMessage, DebugProgress, DebugVariable } from "../../backend/oracle-debugger/ipcTypesRuntime.ts";
import type { Breakpoint } from "../../backend/oracle-debugger/ipcTypesSession.ts";

/** Where a program stands that is being debugged, for whoever looks at it from outside. */
export interface PlSqlDebugSnapshot {
    debugState: DebugProgress["debugState"];
    currentLine: number | undefined;
    callStack: Pick<DebugFrame, "frameNumber" | "programName" | "programOwner" | "lineNumber">[];
    variables: Pick<DebugVariable, "name" | "value" | "type" | "scope">[];
    breakpoints: Pick<Breakpoint, "line" | "enabled" | "condition">[];
    /** What the program has written. */
    messages: string[];
}

/** The debugger of a tab at one moment. */
export interface DebuggerMoment {
    debugState: "idle" | DebugProgress["debugState"];
    callStack: readonly DebugFrame[];
    variables: readonly DebugVariable[];
    messages: readonly DebugMessage[];
}

export function plSqlDebugSnapshot(moment: DebuggerMoment | undefined, breakpoints: readonly Breakpoint[]): PlSqlDebugSnapshot | undefined {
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

/** For a ticket or a colleague. */
export const snapshotText = ({ callStack, variables }: PlSqlDebugSnapshot): string =>
    [
        ...callStack.map(({ programOwner, programName, lineNumber }) => `${programOwner}.${programName}, line ${lineNumber}`),
        "",
        ...variables.map(({ name, value, type }) => `${name} = ${value ?? "NULL"} (${type})`),
    ].join("\n");
