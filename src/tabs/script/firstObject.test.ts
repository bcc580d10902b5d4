/*
 * Checks which object name is taken from a script, for SQL in several dialects and for Kusto. Each
 * SQL row pairs a text with the expected name, which comes without quotes and without spaces
 * around its dots, or is "" if nothing is named.
 */
import { expect, test } from "vitest";
import { firstObject, firstTable } from "./firstObject.ts";

test.each([
    ["SELECT * FROM [dbo].[Order Lines] WHERE a = 1", "dbo.Order Lines"],
    ["-- from here on\nSELECT 'from x', EXTRACT(year FROM paid_on) FROM shop . invoice i", "shop.invoice"],
    ["UPDATE i SET Total = 1 FROM dbo.Invoice AS i", "dbo.Invoice"],
    ["update stock set n = 1", "stock"],
    ["CREATE OR REPLACE FUNCTION `a`.`b`() ...", "a.b"],
    ["CREATE TABLE IF NOT EXISTS notes (id int)", "notes"],
    ['INSERT INTO "Größe" SELECT 1', "Größe"],
    ["SELECT a IS DISTINCT FROM b FROM (SELECT 1 FROM c) x", "c"],
    ["EXEC dbo.PlanReminderLetters @Through = '2026-12-31'", "dbo.PlanReminderLetters"],
    ["EXEC @result = dbo.SaveOrder @id = 1", "dbo.SaveOrder"],
    ["SELECT a, type FROM t", "t"],
    ["IF NOT EXISTS (SELECT * FROM sys.objects WHERE id = OBJECT_ID('p'))\nEXEC('x')\nGO\nALTER PROCEDURE dbo.p AS SELECT 1", "dbo.p"],
    ["SELECT 1; /* FROM x */ COMMIT /* FROM y", ""],
    // Such a row of dots once took hours.
    [`UPDATE chapter FROM page${" .".repeat(60)} 12`, "chapter"],
])("%s", (text, object) => {
    expect(firstObject(text)).toBe(object);
});

test("a Kusto script is named after the table of its first query", () => {
    expect(firstTable("// Storms\nStormEvents\n| summarize count() by State")).toBe("StormEvents");
    // `let` is followed by another word, not by a pipe or the end of the line, so it is not taken
    // for a table.
    expect(firstTable("let from = 1;")).toBe("");
});
