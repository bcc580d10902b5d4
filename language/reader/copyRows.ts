import { lineEnd } from "./blanks.ts";
import type { Span } from "./pieces.ts";

const copiesRows = /^\\?copy\b[^]*\bfrom\s+p?stdin\b/i;

/** Whether the lines behind a statement or command of PostgreSQL are rows. */
export const takesRows = (piece: string): boolean => copiesRows.test(piece);

/** The lines from the one behind a place up to a line with `\.` alone. */
export function rowsBehind(text: string, at: number): Span | undefined {
    const start = lineEnd(text, at) + 1;
    for (let end = text.indexOf("\n\\.", start - 1) + 1; end > 0; end = text.indexOf("\n\\.", end) + 1) {
        if (text.slice(end + 2, lineEnd(text, end)).trim() === "") {
            return { start, end };
        }
    }
    return undefined;
}
