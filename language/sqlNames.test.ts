/*
 * Tests how names, strings and accounts are written in SQL for each engine: with quotes only where
 * a name needs them, and with everything escaped that could end the quotes early.
 */
import { expect, test } from "vitest";
import type { EngineId } from "./engines.ts";
import { pathInSql, quotedName } from "./sqlNames.ts";
import { accountInSql, quotedText, textInSql } from "./sqlTexts.ts";

test.each<[EngineId, string[], string]>([
    ["mssql", ["dbo", "Order Line]"], "dbo.[Order Line]]]"],
    ["mssql", ["dbo", "Order"], "dbo.[Order]"],
    ["pgsql", ["public", "Customer"], 'public."Customer"'],
    ["pgsql", ["public", "customer_id"], "public.customer_id"],
    ["oracle", ["HR", "Employees"], 'HR."Employees"'],
    ["oracle", ["HR", "EMPLOYEES"], "HR.EMPLOYEES"],
    ["mysql", ["", "2024"], "`2024`"],
    ["mysql", ["", "position"], "`position`"],
    ["sqlite", ["", "autoincrement"], '"autoincrement"'],
    ["sqlite", ["", 'a"b'], '"a""b"'],
])("%s writes %j as %s", (engine, names, expected) => {
    // The empty schema is left out together with its dot. In `Order Line]`, the bracket is doubled
    // before the closing one is added, which makes three.
    expect(pathInSql(engine, ...names)).toBe(expected);
});

test("nothing inside a name or a string can end its quotes", () => {
    expect(quotedName("mssql", "a]b")).toBe("[a]]b]");
    expect(quotedName("mysql", "`")).toBe("````");
    expect(quotedText("pgsql", "it's \\")).toBe("'it''s \\'");
    expect(quotedText("mysql", "it's \\")).toBe("'it''s \\\\'");
    expect(accountInSql("sh\\op@home@%")).toBe("'sh\\\\op@home'@'%'");
    // 1301 characters are one more than fits in a piece, so a second piece follows.
    expect(textInSql("oracle", "x".repeat(1301))).toBe(`to_clob('${"x".repeat(1300)}')\n|| to_clob('x')`);
    expect(textInSql("oracle", "it's;\n\n")).toBe("'it''s;' || chr(10)\n|| '' || chr(10)\n|| ''");
});
