import type { ScriptError } from "../grammars/common/parse.ts";
import type { Mistake } from "./checks/statementErrors.ts";

/** A part of a script that was parsed on its own: where it begins, and its errors as they stand in it. */
export interface ParsedPart {
    start: number;
    errors: Mistake[];
}

/** In characters, each of the two ends of a message that are told when it repeats a whole long string. */
const messageEnd = 100;

const shortened = (message: string): string =>
    message.length > 2 * messageEnd ? `${message.slice(0, messageEnd)}…${message.slice(-messageEnd)}` : message;

/** The errors of all parts, in the order of the text, as they stand in the whole script. */
export function placedErrors(text: string, parts: readonly ParsedPart[]): ScriptError[] {
    const lineStarts = [0, ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)];
    let line = 0;
    // A parser tells first what its lexer could not read.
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
