import { lineEnd } from "./blanks.ts";
import type { Span } from "./pieces.ts";

const copiesRows = /^\\?copy\b[^]*\bfrom\s+p?stdin\b/i;

/** Whether a PostgreSQL statement or command is followed by lines with rows. */
export const takesRows = (piece: string): boolean => copiesRows.test(piece);

/** Returns the lines after the one at a position, up to a line with only `\.`. */
export function rowsBehind(text: string, at: number): Span | undefined {
    const start = lineEnd(text, at) + 1;
    for (let end = text.indexOf("\n\\.", start - 1) + 1; end > 0; end = text.indexOf("\n\\.", end) + 1) {
        if (text.slice(end + 2, lineEnd(text, end)).trim() === "") {
            return { start, end };
        }
    }
    return undefined;
}
