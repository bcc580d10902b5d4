/**
 * The line where the program can actually stop for a breakpoint at `line`: the same line or the next possible one. Undefined after the last
 * one.
 */
export const resolveBreakpointLine = (line: number, stoppableLines: readonly number[]): number | undefined => {
    const behind = stoppableLines.filter((stoppable) => stoppable >= line);
    return behind.length === 0 ? undefined : behind.reduce((nearest, stoppable) => Math.min(nearest, stoppable));
};
