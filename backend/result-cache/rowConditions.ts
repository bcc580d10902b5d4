// Creates SQL conditions for a result's rows. The result's file is attached as `result`.
import type { DatabaseSyncInstance } from "@photostructure/sqlite";
import { quotedText } from "../../language/sqlTexts.ts";
import { comparedValue } from "../comparedValues.ts";
import type { Filter } from "../sessions/requests.ts";
import { columnValue, searchedDigits } from "../table-explorer/columnValue.ts";
import { hasOffset, sortKeys, timeKey, type SortKind } from "./sqliteTypeEncoding.ts";

const literal = (text: string): string => quotedText("sqlite", text);

/** Nests the conditions as a balanced tree, since SQLite refuses expressions that are more than 1000 levels deep. */
export function anyOf(conditions: string[]): string {
    if (conditions.length <= 1) {
        return conditions[0] ?? "false";
    }
    const half = conditions.length >> 1;
    return `(${anyOf(conditions.slice(0, half))} or ${anyOf(conditions.slice(half))})`;
}

/** Bytes as hexadecimal digits. SQLite may have texts in the same column. */
const hex = (value: string): string => `upper(iif(typeof(${value}) = 'blob', hex(${value}), ${value}))`;

const hasPlainLetters = (text: string): boolean => /^[ -~]*$/.test(text);

/** The key of a moment. After the year 9999, JavaScript writes a plus sign and more zeros. */
const momentKey = (time: Date): string => literal(timeKey(time.toISOString().replace(/^\+0*/, "")));

export function condition(value: string, kind: SortKind, { is, value: typed = "" }: Filter, holdsAnyText = false): string {
    const { exact } = sortKeys[kind];
    if (is === "null") {
        return `${value} is null`;
    }
    if (is === "contained") {
        if (exact === "") {
            return `instr(${hex(value)}, ${literal(searchedDigits(typed).toUpperCase())})`;
        }
        const folded = `instr(text_fold(${value}), text_fold(${literal(typed)}))`;
        return hasPlainLetters(typed)
            ? `(${value} like ${literal(`%${typed.replaceAll(/[%_\\]/g, String.raw`\$&`)}%`)} escape '\\' or (${value} glob '*[^ -~]*' and ${folded}))`
            : folded;
    }
    const sign = { equal: "=", less: "<", more: ">" }[is];
    if (exact === "") {
        if (kind === "binary" && !holdsAnyText) {
            columnValue({ type: "", kind }, typed);
        }
        return `${hex(value)} ${sign} ${literal(searchedDigits(typed).toUpperCase())}`;
    }
    const { text: wanted, period } = comparedValue(kind, typed, is === "equal", holdsAnyText);
    if (holdsAnyText && is === "equal" && wanted !== typed) {
        return `(${value} = ${literal(typed)} or ${condition(value, kind, { is, value: wanted }, true)})`;
    }
    if (kind === "boolean" && !holdsAnyText) {
        return `(lower(${value}) in ('true', '1')) ${sign} ${wanted === "true" ? 1 : 0}`;
    }
    if (exact === "text_key") {
        // CHAR columns fill their texts up with spaces, which servers ignore when they compare.
        const text = wanted.endsWith(" ") ? value : `rtrim(${value})`;
        return `text_fold(${text}) ${sign} text_fold(${literal(wanted)})`;
    }
    if (period) {
        const key = `shown_time_key(${value})`;
        const [from, to] = [momentKey(period.from), momentKey(period.to)];
        return { equal: `(${key} >= ${from} and ${key} < ${to})`, less: `${key} < ${from}`, more: `${key} >= ${to}` }[is];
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
