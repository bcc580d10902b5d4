// Expressions that are part of a statement, such as the condition of a check.
import type { EngineId } from "./engines.ts";
import { lexisOf } from "./reader/lexes.ts";
import { wordsIn } from "./reader/index.ts";
import { quietStretches } from "./reader/quietStretches.ts";

/** Whether one pair of parentheses encloses the complete expression. */
export function isEnclosed(engine: EngineId, expression: string): boolean {
    const words = wordsIn(expression, engine);
    const close = words.findIndex(({ key, depth }) => key === ")" && depth === 0);
    return expression.startsWith("(") && close === words.length - 1 && words[close]?.end === expression.length;
}

/** Removes the parentheses that servers put around a complete expression. */
export const unwrapped = (engine: EngineId, expression: string): string =>
    isEnclosed(engine, expression) ? unwrapped(engine, expression.slice(1, -1).trim()) : expression;

/** Writes a line comment so that text can follow it. On some servers, a comment can contain others. */
export const blockComment = (comment: string): string =>
    comment.replace(/^(?:--|#)(.*)$/s, (_, text: string) => `/* ${text.replaceAll(/\*(?=\/)|\/(?=\*)/g, "$& ").trim()} */`);

/** Returns an expression that a user has typed so that it can stand anywhere in a statement, or throws what is wrong with it. */
export function typedExpression(engine: EngineId, typed: string): string {
    let written = typed;
    for (const { start, end } of quietStretches(typed, lexisOf[engine]).toReversed()) {
        written = written.slice(0, start) + blockComment(written.slice(start, end)) + written.slice(end);
    }
    if (!isEnclosed(engine, `(${written})`)) {
        throw new Error("This text has an unmatched quote, bracket or comment.");
    }
    return written;
}
