import type { Value } from "./copiedText.ts";

/** No letter is narrower than this (pixels), so the text beyond it can't be visible. */
const narrowestLetter = 3;

/** Returns a value as a cell shows it: on one line, and no longer than what fits. `isCut` means that the value continues. */
export function shownText(value: Value, width: number, isCut: boolean, nothing = "NULL"): string {
    if (value === null) {
        return nothing;
    }
    const most = width / narrowestLetter;
    const start = value.length > most ? value.slice(0, most) : value;
    const line = /[\r\n]/.test(start) ? start.replaceAll(/\r\n|\r|\n/g, "↵") : start;
    return isCut && value.length <= most ? `${line}…` : line;
}
