/** The line where a program can stop that is wished to stop at `line`: that one, or the next. Beyond the last there is none. */
export const resolveBreakpointLine = (line: number, stoppableLines: readonly number[]): number | undefined => {
    const behind = stoppableLines.filter((stoppable) => stoppable >= line);
    return behind.length === 0 ? undefined : behind.reduce((nearest, stoppable) => Math.min(nearest, stoppable));
};
