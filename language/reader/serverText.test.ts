/*
 * Runs the last piece of small Oracle, PostgreSQL and SQL Server scripts through `serverText` and
 * compares the text with what the server should get. The same piece then goes to `variablesIn` for
 * the names in script order, repeats included, and `offsetOf` is checked against the script.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { piecesOf, serverText, variablesIn } from "./index.ts";

/**
 * There is no `q`, so `&q` and `:q` stay as written and `:{?q}` becomes FALSE.
 */
const values: Record<string, string> = { x: "12", y: "it's", z: 'a"b', path: "c:\\d", db: "Shop" };

test.each<[EngineId, string, string, string[]]>([
    [
        "oracle",
        "select &x, '&&y.!', /*+ &z */ &q -- &x\n  from t where a = -\n 1 -\n , 2;",
        "select 12, 'it's!', /*+ a\"b */ &q -- &x\n  from t where a = \n 1 \n , 2",
        ["x", "y", "z", "q"],
    ],
    ["oracle", "select a -\n b from t where c = 'd-\n,'", "select a -\n b from t where c = 'd-\n,'", []],
    ["oracle", "set define ^\nselect '&x', ^x from t", "select '&x', 12 from t", ["x"]],
    ["oracle", "set define off\nselect '&x' from t", "select '&x' from t", []],
    ["oracle", "exec p(&x);", "p(12)", ["x"]],
    [
        "pgsql",
        "select :x, :'y', :'path', :\"z\", a[1:x], a[l_:x], b::x, ':x', $$:x$$, :{?x}, :{?q}, :q;",
        "select 12, 'it''s',  E'c:\\\\d', \"a\"\"b\", a[1:x], a[l_:x], b::x, ':x', $$:x$$, TRUE, FALSE, :q",
        ["x", "y", "path", "z", "x", "q", "q"],
    ],
    ["mssql", "USE [$(db)];\n:setvar q $(x)\nSELECT $(x) -- $(x)", "USE [Shop];\n\nSELECT 12 -- $(x)", ["db", "x"]],
])("in %s the server gets %j as it should", (engine, script, expected, names) => {
    // Earlier pieces, such as `set define ^`, matter only through the state they leave for this
    // one.
    const piece = piecesOf(script, engine).at(-1)!;
    const { text, offsetOf } = serverText(script, engine, piece, ({ name }) => values[name]);
    expect(text).toBe(expected);
    expect(variablesIn(script, engine, piece).map(({ name }) => name)).toEqual(names);
    // These words are never replaced, so each must map back onto itself: in the SQL Server case,
    // SELECT at 13 maps to 28.
    for (const word of text.matchAll(/\b(?:select|from|where|USE)\b/gi)) {
        expect(script.slice(offsetOf(word.index)).startsWith(word[0])).toBe(true);
    }
    // The command's arguments stop before its semicolon, which `piece.end` includes.
    expect(offsetOf(text.length)).toBe(piece.kind === "command" ? piece.end - 1 : piece.end);
});
