// Creates SQL conditions for a result's rows. The result's file is attached as `result`.
import type { DatabaseSyncInstance } from "@photostructure/sqlite";
import { quotedText } from "../../language/sqlTexts.ts";
import type { Filter } from "../sessions/requests.ts";
import { hasOffset, isNumber, isTime, sortKeys, type SortKind } from "./sqliteTypeEncoding.ts";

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

/** A year or a month. No server compares times with one, so it is compared with the beginning of the value. */
const timePart = /^\d{4}(?:-\d\d)?$/;

export function condition(value: string, kind: SortKind, { is, value: wanted = "" }: Filter): string {
    const { exact } = sortKeys[kind];
    if (is === "null") {
        return `${value} is null`;
    }
    if (is === "contained") {
        if (exact === "") {
            return `instr(${hex(value)}, ${digits(wanted)})`;
        }
        const folded = `instr(text_fold(${value}), text_fold(${literal(wanted)}))`;
        return hasPlainLetters(wanted)
            ? `(${value} like ${literal(`%${wanted.replaceAll(/[%_\\]/g, String.raw`\$&`)}%`)} escape '\\' or (${value} glob '*[^ -~]*' and ${folded}))`
            : folded;
    }
    const sign = { equal: "=", less: "<", more: ">" }[is];
    if (exact === "") {
        return `${hex(value)} ${sign} ${digits(wanted)}`;
    }
    if (exact === "text_key") {
        // CHAR columns fill their texts up with spaces, which servers ignore when they compare.
        const text = wanted.endsWith(" ") ? value : `rtrim(${value})`;
        return `text_fold(${text}) ${sign} text_fold(${literal(wanted)})`;
    }
    if (exact === "time_key" && kind !== "time" && timePart.test(wanted)) {
        return `substr(${value}, 1, ${wanted.length}) ${sign} ${literal(wanted)}`;
    }
    // Without this message, "< 1,5" and "< 01.02.2024" would find all rows.
    const isComparable = exact === "time_key" ? isTime(wanted) : kind === "json" || exact !== "number_key" || isNumber(wanted);
    if (is !== "equal" && !isComparable) {
        throw new Error(`"${wanted}" can't be compared with the values in this column. Write it in the same format.`);
    }
    // Without an offset, users mean the time that they see.
    const key = exact === "time_key" && !hasOffset(wanted) ? "shown_time_key" : exact;
    return `${key}(${value}) ${sign} ${key}(${literal(wanted)})`;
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
