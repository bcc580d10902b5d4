import { pastBlanksOnLine } from "./blanks.ts";
import type { Span } from "./pieces.ts";

/**
 * Which of several stretches is meant by a place: the one around it, or the one in front of it on its line or above a blank
 * line; a comment leads to the one below.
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
