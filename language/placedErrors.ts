import type { ScriptError } from "../grammars/common/parse.ts";
import type { Mistake } from "./checks/statementErrors.ts";

/** A part of a script that was parsed separately: its start, and its errors relative to that. */
export interface ParsedPart {
    start: number;
    errors: Mistake[];
}

/** In characters. A message that repeats a whole long string is cut to this much at both ends. */
const messageEnd = 100;

const shortened = (message: string): string =>
    message.length > 2 * messageEnd ? `${message.slice(0, messageEnd)}…${message.slice(-messageEnd)}` : message;

/** Returns the errors of all parts in the order of the text, with their places in the whole script. */
export function placedErrors(text: string, parts: readonly ParsedPart[]): ScriptError[] {
    const lineStarts = [0, ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)];
    let line = 0;
    // A parser reports the errors of its lexer first.
    return parts.flatMap((part) =>
        part.errors
            .toSorted((one, other) => one.start - other.start)
            .map(({ message, start, end }) => {
                const at = part.start + start;
                while (lineStarts[line + 1]! <= at) {
                    line++;
                }
                return { message: shortened(message), start: at, end: part.start + end, line: line + 1, column: at - lineStarts[line]! };
            }),
    );
}
