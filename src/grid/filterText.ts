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

export const FILTER_HINT = "A part of the value, or = ≠ < ≤ > ≥ with a value, or NULL";

/** Parses the text typed above a column: a part of its values, or a comparison. Text in quotation marks is taken literally. */
export function filtersOf(column: number, typed: string): Filter[] {
    const pattern = parsePattern(typed);
    if (!pattern) {
        return [];
    }
    const { comparison, value, isQuoted } = pattern;
    const { is, not }: Meaning = comparison ? comparisons[comparison] : { is: "contained" };
    if (/^null$/i.test(value) && !isQuoted && (is === "equal" || is === "contained")) {
        return [{ column, is: "null", not }];
    }
    const filter = { column, is, not, value };
    return not && is !== "equal" ? [filter, { column, is: "null", not: true }] : [filter];
}
