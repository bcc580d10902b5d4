/*
 * Pins the line layout that definitions get for a diff: breaks at clauses, connectives and
 * parentheses, plus the edge cases of blank, unbalanced and deeply nested input.
 */
import { expect, test } from "vitest";
import { formatDefinitionForDiff } from "./definitionEquality.ts";

test("a view has a line for each clause", () => {
    // `selected_at` stays whole because keywords match only as entire words, and `Or` keeps its
    // case because only clause keywords are capitalized.
    const definition = `create view v as
        select a.id, count(*) as n, selected_at from a left join b on a.id = b.id and b.x in (select x from c) cross join d
        where a.id > 1 Or now() < a.t group by a.id;  with q as (select 1) delete from q`;
    // The space before a line break stays.
    expect(formatDefinitionForDiff(definition).replaceAll(/ +$/gm, "")).toBe(`create view v as
SELECT a.id, count(
  *
) as n, selected_at
FROM a
LEFT JOIN b on a.id = b.id
  and b.x in (
SELECT x
FROM c
)
CROSS JOIN d
WHERE
  a.id > 1
  Or now() < a.t
GROUP BY a.id;
WITH q as (
SELECT 1
)
DELETE FROM q`);
});

test("white space and the letter case of clause keywords make no difference", () => {
    const one = "SELECT a FROM t WHERE a = 1 ORDER BY a";
    expect(formatDefinitionForDiff("\n select a\tfrom t\n\n where a = 1 order   by a ")).toBe(formatDefinitionForDiff(one));
});

// Blank input is returned untouched, empty parentheses stay together, and the `set` inside the
// German words isn't taken for a keyword.
test.each([
    [" \n ", " \n "],
    ["f()", "f()"],
    [")a(", ")a("],
    ["größeset übersetzung", "größeset übersetzung"],
])("%j becomes %j", (definition, layout) => {
    expect(formatDefinitionForDiff(definition)).toBe(layout);
});

test("thousands of nested parentheses don't fill the memory", () => {
    // Each parenthesis adds at most itself, a line break and 200 spaces, which makes 202
    // characters.
    expect(formatDefinitionForDiff("(".repeat(50_000)).length).toBeLessThan(50_000 * 202);
});
