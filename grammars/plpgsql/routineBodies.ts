import type { ParsedScript } from "../common/parse.ts";

/** Where the string stands that is a routine's text, its quotes included, in UTF-16 units. */
export interface RoutineBody {
    start: number;
    end: number;
}

/** The SQL in a string, with blanks in front of it, so that all of it keeps its place. A doubled quote becomes one and a blank. */
function sqlOf(text: string, { start, end }: RoutineBody): string {
    const written = text.slice(start, end);
    const [opening] = /^(?:\$\w*\$|[^']*')/.exec(written)!;
    const closing = opening.startsWith("$") ? opening.length : 1;
    const sql = written.slice(opening.length, -closing);
    const plain = opening.startsWith("$")
        ? sql
        : sql.replaceAll(/(?:'')+/g, (quotes) => "'".repeat(quotes.length / 2).padEnd(quotes.length));
    return " ".repeat(opening.length) + plain;
}

/** Adds the errors in the text of routines that are written in SQL. */
export function addBodyErrors(
    text: string,
    { errors }: ParsedScript,
    bodies: readonly RoutineBody[],
    parse: (sql: string) => ParsedScript,
): void {
    for (const body of bodies) {
        const found = parse(sqlOf(text, body)).errors;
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
