/*
 * Pins down how a statement's keyword is picked by looking at words alone, and how escape
 * sequences are decoded.
 */
import { expect, test } from "vitest";
import { decodeEscapedText, statementKeyword } from "./readOnlySql.ts";

// With several data changes, their order in the list of INSERT, UPDATE, DELETE, MERGE decides, not
// their place in the text, so the later INSERT beats UPDATE.
test.each([
    [" \n\t\u00a0", undefined],
    ["  select\n1", "SELECT"],
    ["select; x", "SELECT;"],
    ["sélect 1", "sélect"],
    ["WITH a AS (SELECT 1) SELECT * FROM a", "WITH"],
    ["with a as (select 1)\nupdate t set x = 1", "UPDATE"],
    ["WITH a AS (SELECT 1)insert INTO t SELECT * FROM a", "INSERT"],
    ["WITH a AS (SELECT 1) x delete", "DELETE"],
    ["WITH a AS (SELECT 1) UPDATE t SET x = 1; INSERT INTO t VALUES (1)", "INSERT"],
    ["WITH a AS (SELECT ' update ') SELECT 1", "UPDATE"],
    ["WITH a AS (SELECT 1) SELECT updated FROM a", "WITH"],
])("the statement of %j", (text, keyword) => {
    expect(statementKeyword(text)).toBe(keyword);
});

// 110000 is one past the last code point, 10FFFF, so its escape stays as written.
test.each([
    ["\\", "a\\\\b \\0041\\00e4 \\+01F600", "a\\b Aä 😀"],
    ["\\", "\\D83D\\DE00", "😀"],
    ["\\", "\\+110000 \\XYZ \\004 \\+0041 \\", "\\+110000 \\XYZ \\004 \\+0041 \\"],
    ["!", "\\0041 !0041", "\\0041 A"],
    ["+", "+++0041 ++01F600", "+A +01F600"],
])("escapes with %s in %j", (escape, text, decoded) => {
    expect(decodeEscapedText(text, escape)).toBe(decoded);
});
