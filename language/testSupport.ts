/** Removes the mark ‸ from a text and returns its place. */
export function atCursor(marked: string): { text: string; offset: number } {
    const offset = marked.indexOf("‸");
    if (offset < 0) {
        throw new Error(`No cursor in ${marked}`);
    }
    return { text: marked.slice(0, offset) + marked.slice(offset + 1), offset };
}

/** Returns random integers below a limit, the same ones in every run. */
export function randomNumbers(seed: number): (limit: number) => number {
    let state = seed;
    return (limit) => {
        state = (state * 48271) % 0x7fffffff;
        return state % limit;
    };
}
