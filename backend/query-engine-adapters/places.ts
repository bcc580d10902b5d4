import type { Place } from "../sessions/engineSession.ts";

/** Finds the starts of lines, which count from 1. The known ones are kept, since a script with many lines may have an error in each of them. */
export function lineFinder(text: string): (line: number) => number {
    const starts = [0];
    return (line) => {
        while (starts.length < line && starts.at(-1)! < text.length) {
            const end = text.indexOf("\n", starts.at(-1));
            starts.push(end < 0 ? text.length : end + 1);
        }
        // Servers give line 0 for errors that concern the whole text.
        return starts[Math.max(0, line - 1)] ?? text.length;
    };
}

export const startOfLine = (text: string, line: number): number => lineFinder(text)(line);

/** Returns the word that begins at a position, or a single character. */
export const placeAt = (text: string, from: number): Place => ({
    from,
    to: from + (/^(?:[\p{L}\p{N}_$#@]+|[^])/u.exec(text.slice(from))?.[0].length ?? 0),
});

/** Returns the place of a part of the text without the spaces around it. */
export function placeOfText(text: string, from: number, to: number): Place | undefined {
    const words = text.slice(from, to).trim();
    const start = text.indexOf(words, from);
    return words ? { from: start, to: start + words.length } : undefined;
}

export const placeOfLine = (text: string, line: number): Place | undefined =>
    placeOfText(text, startOfLine(text, line), startOfLine(text, line + 1));

/** Returns the position of a word within a range, if it occurs there exactly once: otherwise the wrong one could be marked. */
export function placeOfWord(text: string, word: string, from = 0, to = text.length): Place | undefined {
    const wanted = word.toLowerCase();
    const part = text.slice(from, to);
    if (wanted === "" || !part.toLowerCase().includes(wanted)) {
        return undefined;
    }
    const [first, second] = [...part.matchAll(/[\p{L}\p{N}_$#@]+/gu)].filter(([found]) => found.toLowerCase() === wanted);
    return first && !second ? { from: from + first.index, to: from + first.index + first[0].length } : undefined;
}
