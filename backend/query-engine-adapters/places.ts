import type { Place } from "../sessions/engineSession.ts";

/** Returns the start of a line; lines count from 1. */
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

/** Returns the word that begins at a position, or a single character. */
export const placeAt = (text: string, from: number): Place => ({
    from,
    to: from + (/^(?:[\p{L}\p{N}_$#@]+|[^])/u.exec(text.slice(from))?.[0].length ?? 0),
});

/** Returns the text of a line without the spaces around it. */
export function placeOfLine(text: string, line: number): Place | undefined {
    const from = startOfLine(text, line);
    const words = text.slice(from, startOfLine(text, line + 1)).trim();
    const start = text.indexOf(words, from);
    return words ? { from: start, to: start + words.length } : undefined;
}

/** Returns the position of a word within a range, if it occurs there exactly once: otherwise the wrong one could be marked. */
export function placeOfWord(text: string, word: string, from = 0, to = text.length): Place | undefined {
    const wanted = word.toLowerCase();
    const [first, second] = [...text.slice(from, to).matchAll(/[\p{L}\p{N}_$#@]+/gu)].filter(([found]) => found.toLowerCase() === wanted);
    return first && !second ? { from: from + first.index, to: from + first.index + first[0].length } : undefined;
}
