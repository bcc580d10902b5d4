/*
 * Checks that errors in the SQL bodies of routines carry positions in the whole script, and that
 * bodies in other languages or with two strings yield none. Each case lists the expected errors as
 * text, line and column.
 */
import { expect, test } from "vitest";
import { parsePlPgSql } from "./plpgsqlDialect.ts";

test.each<[string, [string, number, number][]]>([
    ["create function f() returns int language sql as 'select ''a'', '''''''' fro t'", [["t", 1, 76]]],
    ["select '🐘'; create procedure f() as $$ select 1;\nselect ) $$ language 'sql';", [[")", 2, 7]]],
    [
        "create function f() returns int as $a$ create function g() returns int as $$ select ( ; $$ language sql; $a$ language sql;",
        [[";", 1, 86]],
    ],
    ["create function f() returns int as $x$ select ) $x$ language plpgsql; create function f() returns int as 'a', 'b' language sql;", []],
])("routines in SQL are read: %s", (text, expected) => {
    // Cutting the text by start and end checks the offsets too. The elephant takes two UTF-16
    // units, so an offset in code points would cut out the wrong character.
    expect(parsePlPgSql(text).errors.map(({ start, end, line, column }) => [text.slice(start, end), line, column])).toEqual(expected);
});
