import type { StatementError } from "../../sessions/backendSession.ts";
import type { ForeignKey, Refusal } from "./rowWriter.ts";

/**
 * Errors about data, constraints and triggers, and rows too large for an index. No other error is caused by a row. A trigger can raise an
 * error with any code.
 */
export const isRowsFault = ({ code = "", detail = "" }: StatementError): boolean =>
    /^(?:22|23|44|54|P0)/.test(code) || /^PL\/pgSQL.* RAISE$/m.test(detail);

/** Whether the error comes from a statement in a trigger, which may be about another table. */
const isOfTrigger = (detail: string): boolean => /\bPL\/\w/.test(detail);

/** Names are in quotes, whatever the server's language. */
const namesIn = (text: string): string[] => [...text.matchAll(/["«„]\s?([^"»“”]+?)\s?["»“”]/g)].map(([, name]) => name!);

const readName = (written: string): string => (written.startsWith('"') ? written.slice(1, -1).replaceAll('""', '"') : written);

/**
 * The line of the COPY at which the server stopped, from 1, and the column. Foreign keys are checked after the last line, and their errors
 * name a value instead.
 */
function placeIn(detail: string, table: string): { line?: number; column?: string } {
    const start = `COPY ${table}, `;
    const context = detail.split("\n").find((text) => text.startsWith(start));
    const [, line, column] = /^\D*(\d+)(?:, \S+ (.+?)\s?: )?/.exec(context?.slice(start.length) ?? "") ?? [];
    return { ...(line && { line: Number(line) }), ...(column && { column }) };
}

/** What is known about the table and the rows. */
interface Known {
    table: string;
    /** Checks that involve a single column. */
    columnOfCheck: ReadonlyMap<string, string>;
    /** By name. */
    foreignKeys: ReadonlyMap<string, ForeignKey>;
    /** Finds the row with this value in a column. */
    rowWith: (column: string, value: string) => number | undefined;
}

/** Translates the server's message about a row into plain words. `from` is the number of the COPY's first row. */
export function refusalOf({ message, code, detail = "" }: StatementError, from: number, known: Known): Refusal {
    const { line, column } = placeIn(detail, known.table);
    const row = line && from + line - 1;
    const told = (why: string, of = column): Refusal => ({
        why,
        ...(of !== undefined && { column: of }),
        ...(row !== undefined && { row }),
    });
    const [, key, value] = /\(([^)]+)\)=\(([^]*?)\) /.exec(detail) ?? [];
    const named = namesIn(message);
    switch (!isOfTrigger(detail) && (key || code === "23514" || code === "23502") ? code : undefined) {
        case "23505":
            return { ...told(`A row with this ${key} already exists`, key), takenKey: key!.split(", ").map(readName) };
        case "23503": {
            // A trigger may have changed the values.
            const guess = known.rowWith(key!, value!);
            const why = `${namesIn(detail).at(-1) ?? "The other table"} has no row with this ${key}`;
            const missing = known.foreignKeys.get(named.at(-1) ?? "");
            return { ...told(why, key), ...(guess !== undefined && { row: guess, isGuess: true }), ...(missing && { missing }) };
        }
        case "23514": {
            const check = named.at(-1) ?? "";
            return told(`Breaks the check ${check}`, known.columnOfCheck.get(check));
        }
        case "23502":
            return told("Must not be NULL", named[0]);
        default:
            return told(message.charAt(0).toUpperCase() + message.slice(1));
    }
}
