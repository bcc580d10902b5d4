/*
 * Feeds broken scripts to the two dialects' parsers and checks what errors come back, mostly as
 * the complete list, so a follow-up error fails a test too.
 */
import { expect, test } from "vitest";
import { parsePlPgSql } from "../plpgsql/plpgsqlDialect.ts";
import { parseTSql } from "../tsql/tsqlDialect.ts";

test("errors count UTF-16 units, as strings and editors do", () => {
    const text = "PRINT '😀';\nSELECT '😀😀', b )";
    const { errors } = parseTSql(text);
    // Counted in code points the bracket is at column 15; the two emoji before it on its line add
    // one unit each.
    expect(errors).toMatchObject([{ line: 2, column: 17, start: text.indexOf(")"), end: text.length }]);
});

test("nesting that is too deep for the stack is an error, not a crash", () => {
    const { errors, tree } = parseTSql(`${"BEGIN ".repeat(20_000)}PRINT 1 ${"END ".repeat(20_000)}`);
    expect(errors).toMatchObject([{ message: expect.stringContaining("nested too deeply") }]);
    // The stack overflow leaves no usable tree, so parseScript returns that of an empty script.
    expect(tree.getText()).toBe("<EOF>");
});

test("a mistake inside many brackets is found quickly", () => {
    // Wraps the faulty `(a 0)` in 14 more pairs, all closed, so the limit on open brackets doesn't
    // apply.
    const conditions = Array.from({ length: 14 }).reduce((inner) => `(${inner as string} AND (b = 1))`, "(a 0)");
    expect(parsePlPgSql(`SELECT a FROM t WHERE ${conditions as string};`).errors).toMatchObject([{ message: "Unexpected '0'." }]);
});

test.for([
    ["SELECT a, FROM t", "Unexpected 'FROM'; expected an expression or '*'."],
    ["SELECT LEFT(a, 1; PRINT 2", "Unexpected ';'; expected ')' or ','."],
    ["BEGIN TRY PRINT 1; END TRY", "Unexpected end of the script; expected 'BEGIN' or ';'."],
    ["PRINT 1; SELEC a FROM t; PRINT 2", "Unexpected 'SELEC'."],
    ["PRINT 'a", "This ' is never closed."],
    ["SELECT [a FROM t", "This [ is never closed."],
])("%s: %s", ([text, message]) => {
    expect(parseTSql(text!).errors.map((error) => error.message)).toEqual([message]);
});
