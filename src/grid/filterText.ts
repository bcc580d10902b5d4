import type { ValueKind } from "../../backend/sessions/engineSession.ts";
import type { Filter } from "../../backend/sessions/requests.ts";
import { parsePattern, type Pattern } from "../pieces/parsePattern.ts";

type Meaning = Pick<Filter, "is" | "not">;

/** NULL is neither more nor less than any value, but it counts as not equal. */
const comparisons: Record<NonNullable<Pattern["comparison"]>, Meaning> = {
    "=": { is: "equal" },
    "<>": { is: "equal", not: true },
    "<": { is: "less" },
    ">": { is: "more" },
    "<=": { is: "more", not: true },
    ">=": { is: "less", not: true },
};

/** In these columns, text without a sign is a complete value. Otherwise, 5 would also find 15 and 52. */
const measured: ReadonlySet<ValueKind> = new Set(["integer", "number", "boolean", "date", "timestamp", "instant", "time"]);

/** A time of day is only a part of a moment. */
const isPart = (kind: ValueKind, value: string): boolean => (kind === "timestamp" || kind === "instant") && /^\d\d?:\d\d/.test(value);

/** "<order>" is a part of a text, not a comparison. */
const tag = /^\s*<[/?!]?[a-z][^<>]*>/i;

export const filterHint = (kind: ValueKind): string =>
    measured.has(kind)
        ? "A value, a part of it in quotation marks, = ≠ < ≤ > ≥ with a value, or NULL"
        : "A part of the value, or = ≠ < ≤ > ≥ with a value, or NULL";

/** Parses the text typed above a column: a value, a part of it, or a comparison. Text in quotation marks is taken literally. */
export function filtersOf(column: number, typed: string, kind: ValueKind): Filter[] {
    const pattern: Pattern | undefined = tag.test(typed) ? { value: typed.trim(), isQuoted: true } : parsePattern(typed);
    if (!pattern) {
        return [];
    }
    const { comparison, value, isQuoted } = pattern;
    const isWhole = value === "" || (measured.has(kind) && !isQuoted && !isPart(kind, value));
    const { is, not }: Meaning = comparison ? comparisons[comparison] : { is: isWhole ? "equal" : "contained" };
    if (/^null$/i.test(value) && !isQuoted && (is === "equal" || is === "contained")) {
        return [{ column, is: "null", not }];
    }
    const filter = { column, is, not, value };
    return not && is !== "equal" ? [filter, { column, is: "null", not: true }] : [filter];
}
