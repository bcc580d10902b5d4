import { pastBlanksOnLine } from "./blanks.ts";
import type { Span } from "./pieces.ts";

/**
 * Returns the part of a text that belongs to the cursor: the one around it, or else the one before it on the same line or above an empty
 * line. From a comment, the next part is chosen.
 */
export function stretchAt<Stretch extends Span>(text: string, stretches: readonly Stretch[], offset: number): Stretch | undefined {
    const index = stretches.findLastIndex(({ start }) => start <= offset);
    const before = stretches[index];
    const behind = stretches[index + 1];
    if (!before || offset <= before.end || !text.slice(before.end, offset).includes("\n")) {
        return before ?? behind;
    }
    const lineStart = text.lastIndexOf("\n", offset - 1) + 1;
    const firstVisible = pastBlanksOnLine(text, lineStart);
    const isBlankLine = firstVisible >= text.length || text.charAt(firstVisible) === "\n";
    return isBlankLine ? before : (behind ?? before);
}
