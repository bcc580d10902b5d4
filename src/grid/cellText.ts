import type { Value } from "./copiedText.ts";

/** No letter is narrower (pixels), so more of a value than this can't be seen. */
const narrowestLetter = 3;

/** What becomes of a value in a cell: one line, and no more of it than can be seen. `isCut` tells that the value goes on. */
export function shownText(value: Value, width: number, isCut: boolean, nothing = "NULL"): string {
    if (value === null) {
        return nothing;
    }
    const most = width / narrowestLetter;
    const start = value.length > most ? value.slice(0, most) : value;
    const line = /[\r\n]/.test(start) ? start.replaceAll(/\r\n|\r|\n/g, "↵") : start;
    return isCut && value.length <= most ? `${line}…` : line;
}
