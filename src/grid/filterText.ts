import type { Filter } from "../../backend/sessions/requests.ts";

type Meaning = Pick<Filter, "is" | "not">;

/** A row without a value is neither more nor less than anything, and yet not equal to it. */
const comparisons: Record<string, Meaning> = {
    "=": { is: "equal" },
    "<>": { is: "equal", not: true },
    "!=": { is: "equal", not: true },
    "≠": { is: "equal", not: true },
    "<": { is: "less" },
    ">": { is: "more" },
    "<=": { is: "more", not: true },
    "≤": { is: "more", not: true },
    ">=": { is: "less", not: true },
    "≥": { is: "less", not: true },
};

export const FILTER_HINT = "A part of the value, or = ≠ < ≤ > ≥ with a value, or NULL";

/** What is typed above a column: a part of its values, or a comparison. In quotation marks everything is plain text. */
export function filtersOf(column: number, typed: string): Filter[] {
    const text = typed.trim();
    const [sign = ""] = /^(?:<>|!=|<=|>=|[=≠<>≤≥])/.exec(text) ?? [];
    const rest = text.slice(sign.length).trimStart();
    if (rest === "") {
        return [];
    }
    const { is, not }: Meaning = comparisons[sign] ?? { is: "contained" };
    if (/^null$/i.test(rest) && (is === "equal" || is === "contained")) {
        return [{ column, is: "null", not }];
    }
    const value = /^".*"$/s.test(rest) ? rest.slice(1, -1) : rest;
    const filter = { column, is, not, value };
    return not && is !== "equal" ? [filter, { column, is: "null", not: true }] : [filter];
}
