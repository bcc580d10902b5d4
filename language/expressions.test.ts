/*
 * Checks how an expression typed by a user or returned by a server is made fit to stand inside a
 * statement, with quotes, comments and backslashes read by each engine's own rules.
 */
import { expect, test } from "vitest";
import { typedExpression, unwrapped } from "./expressions.ts";

test.each([
    ["pgsql", "0 -- none", "0 /* none */"],
    ["pgsql", "data #> '{a}' -- it's\n > 1", "data #> '{a}' /* it's */\n > 1"],
    ["mssql", "a > 0 -- see /* or */", "a > 0 /* see / * or * / */"],
    ["mysql", "0 # none", "0 /* none */"],
    ["mysql", "a --b", "a --b"],
    ["sqlite", "'-- #' || \"a--b\"", "'-- #' || \"a--b\""],
] as const)("%s: text can follow %j", (engine, typed, written) => {
    expect(typedExpression(engine, typed)).toBe(written);
});

// The first text would pass a mere count of parentheses: wrapped as `(a > 0) or (b > 0)`, its
// first parenthesis closes before the end.
test.each(["a > 0) or (b > 0", "(a", "'a", "a /* b", "a -- b\n)"])("%j isn't a complete expression", (typed) => {
    expect(() => typedExpression("pgsql", typed)).toThrow("unmatched");
});

// PostgreSQL ends the string at `'\'`, so the outer parentheses aren't a pair.
test.each([
    ["pgsql", "((a > 0) and (b = ')'))", "(a > 0) and (b = ')')"],
    ["pgsql", String.raw`(a = '\') or (b = ')')`, String.raw`(a = '\') or (b = ')')`],
    ["mysql", String.raw`(a = '\')')`, String.raw`a = '\')'`],
    ["sqlite", "(a > 0 -- )\n)", "a > 0 -- )"],
    ["sqlite", "(a) -- b", "(a) -- b"],
] as const)("%s: %j without its own parentheses", (engine, expression, bare) => {
    expect(unwrapped(engine, expression)).toBe(bare);
});
