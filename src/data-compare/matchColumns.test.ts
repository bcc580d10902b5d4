/*
 * Checks how type names are reduced to a common form, and how the columns of two tables are paired
 * and marked as a key. Both are pure functions, so the tests need no database.
 */
import { expect, test } from "vitest";
import type { DescribedRows } from "../../backend/data-compare/requests.ts";
import { canonicalCompareType } from "./canonicalCompareType.ts";
import { matchColumns } from "./matchColumns.ts";

// Only the first bracket pair is cut, up to its first closing bracket: "a(b(c))d" leaves "a)d".
// "constructor" is a property that plain objects inherit, so it must come back as text.
test.each([
    ["NVARCHAR(50)", "varchar"],
    ["numeric(10, 2)", "decimal"],
    ["DATETIME2(7)", "datetime"],
    ["INT UNSIGNED", "int unsigned"],
    ["CHARACTER VARYING(20)", "character varying"],
    ["double  precision", "double  precision"],
    ["a(b(c))d", "a)d"],
    ["constructor", "constructor"],
])("%s is called %s", (type, canonical) => expect(canonicalCompareType(type)).toBe(canonical));

const rows = (columns: Record<string, string>, ...key: string[]): DescribedRows => ({
    columns: Object.entries(columns).map(([name, type]) => ({ name, type, isMasked: false })),
    key,
});

// "Name" pairs in the exact pass, "name" takes "NAME" in the pass that ignores case, and
// "CustomerId" comes last because int and integer count as one type. The target's key "note" has
// no partner, so the source's key decides.
test("columns are matched by name, closest match first, and rows by a key of either side", () => {
    const target = rows({ CustomerId: "int", name: "varchar(80)", Name: "nvarchar(80)", note: "text", total: "money" }, "note");
    const source = rows({ customer_id: "integer", Name: "varchar(20)", NAME: "text", only_here: "int" }, "customer_id");
    expect(matchColumns(target, source)).toEqual([
        { target: "CustomerId", source: "customer_id", isKey: true },
        { target: "name", source: "NAME", isKey: false },
        { target: "Name", source: "Name", isKey: false },
    ]);
    // With "Name" masked, "name" still takes "NAME" because it comes first in the target, and the
    // target's "Name" is left out.
    const masked = { ...source, columns: source.columns.map((column) => ({ ...column, isMasked: column.name === "Name" })) };
    expect(matchColumns(target, masked).map((column) => column.source)).toEqual(["customer_id", "NAME"]);
    // Without a key, all columns that can be sorted identify a row.
    expect(matchColumns(rows({ a: "int", b: "json" }), rows({ a: "int", b: "json" })).map(({ isKey }) => isKey)).toEqual([true, false]);
});
