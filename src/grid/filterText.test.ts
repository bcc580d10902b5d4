/*
 * Checks `filtersOf` against the complete list of filters for each typed text. The table covers
 * signs, NULL and quotation marks in a text column. The last test covers kinds in which text
 * without a sign is normally a whole value.
 */
import { expect, test } from "vitest";
import { filtersOf } from "./filterText.ts";

/**
 * ≥ and ≤ are expressed as a negated less or more, so this second filter goes with them to leave
 * out NULL. For "<> NULL" it is the whole result.
 */
const hasValue = { column: 1, is: "null", not: true };

test.each([
    ["", []],
    ["  ", []],
    [">=", []],
    ["kiel", [{ column: 1, is: "contained", value: "kiel" }]],
    ["= 1042", [{ column: 1, is: "equal", value: "1042" }]],
    ["=1042", [{ column: 1, is: "equal", value: "1042" }]],
    ["!= 7", [{ column: 1, is: "equal", not: true, value: "7" }]],
    ["< 7", [{ column: 1, is: "less", value: "7" }]],
    ['<a href="b">', [{ column: 1, is: "contained", value: '<a href="b">' }]],
    // NULL is neither more nor less than a value.
    ["≥ 2026-12-01", [{ column: 1, is: "less", not: true, value: "2026-12-01" }, hasValue]],
    ["<= 3", [{ column: 1, is: "more", not: true, value: "3" }, hasValue]],
    ["null", [{ column: 1, is: "null" }]],
    ["<> NULL", [hasValue]],
    // The only value with an empty part and nothing else is the empty text.
    ['""', [{ column: 1, is: "equal", value: "" }]],
    ['"NULL"', [{ column: 1, is: "contained", value: "NULL" }]],
    ['= ""', [{ column: 1, is: "equal", value: "" }]],
    ['= " a "', [{ column: 1, is: "equal", value: " a " }]],
])("%j typed above a column", (typed, filters) => {
    // `filtersOf` returns `not: undefined` where nothing is negated. toEqual ignores such
    // properties, but toStrictEqual wouldn't.
    expect(filtersOf(1, typed, "text")).toEqual(filters);
});

test("a number without a sign is a value, and in quotation marks a part of one", () => {
    expect(["5", '"5"'].flatMap((typed) => filtersOf(1, typed, "integer"))).toEqual([
        { column: 1, is: "equal", value: "5" },
        { column: 1, is: "contained", value: "5" },
    ]);
    expect(filtersOf(1, "10:30", "timestamp")).toEqual([{ column: 1, is: "contained", value: "10:30" }]);
});
