// Creates SQL conditions for a result's rows. The result's file is attached as `result`.
import type { DatabaseSyncInstance } from "@photostructure/sqlite";
import { quotedText } from "../../language/sqlTexts.ts";
import type { ValueKind } from "../sessions/engineSession.ts";
import type { Filter } from "../sessions/requests.ts";
import { sortKeys } from "./sqliteTypeEncoding.ts";

const literal = (text: string): string => quotedText("sqlite", text);

/** Nests the conditions as a balanced tree, since SQLite refuses expressions that are more than 1000 levels deep. */
export function anyOf(conditions: string[]): string {
    if (conditions.length <= 1) {
        return conditions[0] ?? "false";
    }
    const half = conditions.length >> 1;
    return `(${anyOf(conditions.slice(0, half))} or ${anyOf(conditions.slice(half))})`;
}

/** SQLite's own function returns an empty text for NULL. */
const hex = (value: string): string => `iif(${value} is null, null, hex(${value}))`;
/** Users type bytes as hexadecimal digits. */
const digits = (typed: string): string => literal(typed.toUpperCase().replace(/^0X/, ""));

const hasPlainLetters = (text: string): boolean => /^[ -~]*$/.test(text);

export function condition(value: string, kind: ValueKind, { is, value: wanted = "" }: Filter): string {
    const { exact } = sortKeys[kind];
    switch (is) {
        case "null":
            return `${value} is null`;
        case "contained":
            if (exact === "") {
                return `instr(${hex(value)}, ${digits(wanted)})`;
            }
            return hasPlainLetters(wanted)
                ? `${value} like ${literal(`%${wanted.replaceAll(/[%_\\]/g, String.raw`\$&`)}%`)} escape '\\'`
                : `instr(text_fold(${value}), text_fold(${literal(wanted)}))`;
        case "equal":
            return exact === "text_key"
                ? `text_fold(${value}) = text_fold(${literal(wanted)})`
                : exact === ""
                  ? `${hex(value)} = ${digits(wanted)}`
                  : `${exact}(${value}) = ${exact}(${literal(wanted)})`;
        default: {
            const sign = is === "less" ? "<" : ">";
            return exact === "" ? `${hex(value)} ${sign} ${digits(wanted)}` : `${exact}(${value}) ${sign} ${exact}(${literal(wanted)})`;
        }
    }
}

/**
 * Returns an expression for a column's complete value. For a text that had to be stored as bytes, it is only the part in the row. The plus
 * sign removes the type from the row number: `r` has none, and without the plus sign SQLite would scan all values instead of using the
 * index.
 */
export function wholeValues(database: DatabaseSyncInstance): (column: number) => string {
    const apart = new Set(
        (database.prepare("select distinct c from result.apart").all() as unknown as [number][]).map(([column]) => column),
    );
    return (column) =>
        apart.has(column)
            ? `coalesce((select stored from result.apart where r = +r0.rowid and c = ${column} and (isText = 0 or typeof(stored) = 'text')), c${column})`
            : `c${column}`;
}
