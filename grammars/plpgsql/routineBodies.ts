import type { ParsedScript } from "../common/parse.ts";

/** The position of the string with a routine's body, including its quotes, in UTF-16 units. */
export interface RoutineBody {
    start: number;
    end: number;
}

/** The opening of a string: its quote and the letters before it. */
export const stringOpening = (written: string): string => /^(?:\$[^$]*\$|[^'$]*')/.exec(written)?.[0] ?? "";

/** The code in a string, padded with spaces so that every offset stays the same. An escaped quote becomes a quote and a space. */
export function codeOf(text: string, { start, end }: RoutineBody): string {
    const written = text.slice(start, end);
    const opening = stringOpening(written);
    const isDollarQuoted = opening.startsWith("$");
    const code = written.slice(opening.length, isDollarQuoted ? -opening.length : -1);
    const escapes = /^e/i.test(opening) ? /(?:''|\\')+|\\[^]/g : /(?:'')+/g;
    const plain = isDollarQuoted
        ? code
        : code.replaceAll(escapes, (signs) =>
              signs.endsWith("'") ? "'".repeat(signs.length / 2).padEnd(signs.length) : signs === "\\\\" ? "\\ " : "  ",
          );
    return " ".repeat(opening.length) + plain;
}

/** Adds the errors in the bodies of routines written in SQL. */
export function addBodyErrors(
    text: string,
    { errors }: ParsedScript,
    bodies: readonly RoutineBody[],
    parse: (sql: string) => ParsedScript,
): void {
    for (const body of bodies) {
        const found = parse(codeOf(text, body)).errors;
        const lines = found.length > 0 ? text.slice(0, body.start).split("\n") : [];
        for (const error of found) {
            errors.push({
                message: error.message,
                start: body.start + error.start,
                end: body.start + error.end,
                line: lines.length - 1 + error.line,
                column: error.line === 1 ? lines.at(-1)!.length + error.column : error.column,
            });
        }
    }
}
