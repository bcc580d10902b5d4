import type { Place } from "../sessions/engineSession.ts";

/** Where a line begins; lines count from 1. */
export function startOfLine(text: string, line: number): number {
    let start = 0;
    for (let left = line - 1; left > 0; left--) {
        const end = text.indexOf("\n", start);
        if (end < 0) {
            return text.length;
        }
        start = end + 1;
    }
    return start;
}

/** The word that begins there, or the one character. */
export const placeAt = (text: string, from: number): Place => ({
    from,
    to: from + (/^(?:[\p{L}\p{N}_$#@]+|[^])/u.exec(text.slice(from))?.[0].length ?? 0),
});

/** The words of a line, without the space around them. */
export function placeOfLine(text: string, line: number): Place | undefined {
    const from = startOfLine(text, line);
    const words = text.slice(from, startOfLine(text, line + 1)).trim();
    const start = text.indexOf(words, from);
    return words ? { from: start, to: start + words.length } : undefined;
}

/** The place of a name between two others, if it stands there once: no other place must be blamed. */
export function placeOfWord(text: string, word: string, from = 0, to = text.length): Place | undefined {
    const wanted = word.toLowerCase();
    const [first, second] = [...text.slice(from, to).matchAll(/[\p{L}\p{N}_$#@]+/gu)].filter(([found]) => found.toLowerCase() === wanted);
    return first && !second ? { from: from + first.index, to: from + first.index + first[0].length } : undefined;
}
