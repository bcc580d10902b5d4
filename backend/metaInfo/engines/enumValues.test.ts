/*
 * Runs one table of column definitions through the extractors of four engines and compares the
 * values they return. A row gives just the parts of a column that matter to its case, and the test
 * supplies the rest. Rows that expect undefined hold conditions that are about another column, or
 * that don't consist entirely of a list of constants.
 */
import { expect, test } from "vitest";
import type { EnumColumn } from "./enumValueExtractor.ts";
import { mysqlEnumExtractor } from "./mysqlEnumValues.ts";
import { oracleEnumExtractor } from "./oracleEnumValues.ts";
import { pgsqlEnumExtractor } from "./pgsqlEnumValues.ts";
import { sqliteEnumExtractor } from "./sqliteEnumValues.ts";

/**
 * The quote and the comma show that a list can't simply be split: 'it''s' must come back as it's,
 * and 'b,c' as one value.
 */
const values = ["a", "it's", "b,c"];

test.each([
    [mysqlEnumExtractor, { type: "enum('a','it''s','b,c')" }, values],
    [mysqlEnumExtractor, { type: "set('x','y')" }, ["x", "y"]],
    [mysqlEnumExtractor, { checks: ["`state` in ('a','it''s','b,c')"] }, values],
    [mysqlEnumExtractor, { checks: [String.raw`(\`state\` in (_utf8mb4\'a\',_utf8mb4\'b\'))`.replaceAll("\\`", "`")] }, ["a", "b"]],
    [oracleEnumExtractor, { checks: ['"STATE" IS NOT NULL', "State IN ('a', 'it''s', 'b,c')"] }, values],
    [oracleEnumExtractor, { checks: ["other in ('a')"] }, undefined],
    [sqliteEnumExtractor, { checks: ["[state] in (1, -2.5)"] }, ["1", "-2.5"]],
    [sqliteEnumExtractor, { checks: ["state in ('a') or 1"] }, undefined],
    [sqliteEnumExtractor, { checks: ["state in (select x from y)"] }, undefined],
    [pgsqlEnumExtractor, { typeValues: values }, values],
    [
        pgsqlEnumExtractor,
        {
            checks: [
                "((state)::text = ANY ((ARRAY['a'::character varying, 'it''s'::character varying, 'b,c'::character varying])::text[]))",
            ],
        },
        values,
    ],
    [pgsqlEnumExtractor, { checks: ["(state = ANY (ARRAY[1, '-2'::integer]))"] }, ["1", "-2"]],
    [pgsqlEnumExtractor, { checks: ["(length(state) > 1)"] }, undefined],
] as const)("the allowed values of a column: %o %j", ({ enumValues }, column: Partial<EnumColumn>, expected) => {
    // The row is spread last, so that its own checks replace the empty list.
    expect(enumValues({ name: "state", checks: [], ...column })).toEqual(expected);
});
