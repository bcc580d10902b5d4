import { expect, test } from "vitest";
import { parseTSql } from "../tsql/tsqlDialect.ts";

test("errors count UTF-16 units, as strings and editors do", () => {
    const text = "PRINT '😀';\nSELECT '😀😀', b )";
    const { errors } = parseTSql(text);
    expect(errors).toMatchObject([{ line: 2, column: 17, start: text.indexOf(")"), end: text.length }]);
});

test("nesting too deep for the stack is an error, not a crash", () => {
    const { errors, tree } = parseTSql(`${"BEGIN ".repeat(20_000)}PRINT 1 ${"END ".repeat(20_000)}`);
    expect(errors).toMatchObject([{ message: expect.stringContaining("nested too deeply") }]);
    expect(tree.getText()).toBe("<EOF>");
});
