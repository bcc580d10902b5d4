import type { TextChange } from "../../backend/workspace/requests.ts";

const isInsidePair = (text: string, at: number): boolean => (text.codePointAt(at - 1) ?? 0) > 0xffff;

/** Returns the part in which two texts differ. It never splits a surrogate pair, since half of one can't be sent. */
export function changeBetween(before: string, after: string): TextChange {
    const shorter = Math.min(before.length, after.length);
    let from = 0;
    while (from < shorter && before.charCodeAt(from) === after.charCodeAt(from)) {
        from++;
    }
    if (from > 0 && (isInsidePair(before, from) || isInsidePair(after, from))) {
        from--;
    }
    let same = 0;
    while (same < shorter - from && before.charCodeAt(before.length - 1 - same) === after.charCodeAt(after.length - 1 - same)) {
        same++;
    }
    if (same > 0 && (isInsidePair(before, before.length - same) || isInsidePair(after, after.length - same))) {
        same--;
    }
    return { from, to: before.length - same, text: after.slice(from, after.length - same) };
}
