/*
 * Pins the exact text of the UPDATE and DELETE templates, including line breaks and quoting, for
 * tables with and without known columns. Both statements are built from the same input, so each
 * case also shows that they get the same condition.
 */
import { expect, test } from "vitest";
import { deleteScriptTemplate, updateScriptTemplate } from "./scriptTemplates.ts";

const column = (name: string, role?: "key" | "identity") => ({ name, isPrimaryKey: role === "key", isIdentity: role === "identity" });
/**
 * The quote inside the name must come out doubled.
 */
const table = { schema: "dbo", tableName: 'my"table' };

// With the composite key, `a` and `k` go to the condition, and `n` is left out as an identity
// column. Of the other four, `e` is dropped because at most three are assigned. With nothing to
// set, an empty line remains after SET.
test.each([
    [
        "no metadata",
        undefined,
        'UPDATE "dbo"."my""table"\nSET column1 = value1,\n    column2 = value2\nWHERE <search_condition>;',
        'DELETE FROM "dbo"."my""table"\nWHERE <search_condition>;',
    ],
    [
        "a composite key and many columns",
        [column("a", "key"), column("n", "identity"), column('b"'), column("c"), column("k", "key"), column("d"), column("e")],
        'UPDATE "dbo"."my""table"\nSET\n    "b""" = <value>,\n    "c" = <value>,\n    "d" = <value>\nWHERE "a" = <value> AND "k" = <value>;',
        'DELETE FROM "dbo"."my""table"\nWHERE "a" = <value> AND "k" = <value>;',
    ],
    [
        "nothing to set",
        [column("a", "key"), column("n", "identity")],
        'UPDATE "dbo"."my""table"\nSET\n\nWHERE "a" = <value>;',
        'DELETE FROM "dbo"."my""table"\nWHERE "a" = <value>;',
    ],
    [
        "no key",
        [column("a")],
        'UPDATE "dbo"."my""table"\nSET\n    "a" = <value>\nWHERE <search_condition>;',
        'DELETE FROM "dbo"."my""table"\nWHERE <search_condition>;',
    ],
])("%s", (_case, columns, update, remove) => {
    const input = { ...table, metadata: columns && { columns } };
    expect(updateScriptTemplate(input)).toBe(update);
    expect(deleteScriptTemplate(input)).toBe(remove);
    // An empty column list must give the same `column1` placeholders as missing metadata.
    expect(updateScriptTemplate({ ...table, metadata: { columns: [] } })).toBe(updateScriptTemplate(table));
});

test("MySQL gets names in backticks, and an engine without schemas gets only the table name", () => {
    const columns = [column("id", "key"), column("b`c")];
    // The empty schema must vanish together with its dot.
    const input = { engine: "mysql" as const, schema: "", tableName: "orders", metadata: { columns } };
    expect(updateScriptTemplate(input)).toBe("UPDATE `orders`\nSET\n    `b``c` = <value>\nWHERE `id` = <value>;");
    expect(deleteScriptTemplate(input)).toBe("DELETE FROM `orders`\nWHERE `id` = <value>;");
});
