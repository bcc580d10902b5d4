/*
 * Checks that `mentions` finds a column only where an expression uses it as a name, in any case
 * and with quotes undone. Called functions, types in casts and words inside strings don't count,
 * even if they're spelled the same.
 */
import { expect, test } from "vitest";
import { mentions } from "./tableChanges.ts";

test.each([
    ["(net >= (0)::numeric)", "net", true],
    ["(net >= (0)::numeric)", "numeric", false],
    ["((code)::text = ANY ((ARRAY['a'::character varying, 'net'::character varying])::text[]))", "text", false],
    ["((code)::text = 'net'::text)", "net", false],
    ["date(made) > 1", "date", false],
    ["date (made) > date", "date", true],
    ['"it""s" > 1', 'it"s', true],
    ["`net` > 1 and `x``y` < 2", "x`y", true],
    ["(CONVERT([date],[Made])>[Limit])", "date", false],
    ["(CONVERT([date],[Made])>[Limit])", "Made", true],
    ["cast(a as text) <> ''", "text", false],
    ["NET > 1", "net", true],
])("%s speaks of %s: %s", (expression, column, expected) => {
    expect(mentions(expression, column)).toBe(expected);
});
