/*
 * Pins down which words of an SQL expression count as columns, and how those columns are renamed,
 * for several SQL dialects. The first table asks whether an expression mentions one column; the
 * second rewrites expressions with one shared map of new names.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { mentions, renamedIn } from "./columnsInSql.ts";

// Many rows come in pairs that differ in one detail. In CONVERT([date],[Made]), date is the first
// argument and thus a type, while Made is a column. A string after a word makes it part of a value
// in PostgreSQL, as in interval '1 year', but is an alias in select name 'Name' on SQL Server and
// MySQL.
test.each<[EngineId, string, string, boolean]>([
    ["pgsql", "(net >= (0)::numeric)", "net", true],
    ["pgsql", "(net >= (0)::numeric)", "numeric", false],
    ["pgsql", "((code)::text = ANY ((ARRAY['a'::character varying, 'net'::character varying])::text[]))", "text", false],
    ["pgsql", "((code)::text = 'net'::text)", "net", false],
    ["pgsql", "code::numeric(9,2) > 1", "code", true],
    ["pgsql", '("userId" > 0)', "userid", false],
    ["pgsql", "(ARRAY[a, b] && tags)", "b", true],
    ["sqlite", "date(made) > 1", "date", false],
    ["sqlite", "date (made) > date", "date", true],
    ["sqlite", '"it""s" > 1', 'it"s', true],
    ["mysql", "`net` > 1 and `x``y` < 2", "x`y", true],
    ["mssql", "(CONVERT([date],[Made])>[Limit])", "date", false],
    ["mssql", "(CONVERT([date],[Made])>[Limit])", "Made", true],
    ["mssql", "(datepart(year,[Made]))", "Year", false],
    ["mysql", "timestampdiff(YEAR,`born`,`died`)", "year", false],
    ["mysql", "to_days(`a`) > datediff(b, `c`)", "b", true],
    ["mysql", "b'01'", "b", false],
    ["mysql", "json_value(`data`, '$.made' returning date)", "date", false],
    ["pgsql", "insert into t (a) values (1) returning id into made", "id", true],
    ["mssql", "select top 10 name from t", "name", true],
    ["mssql", "select name 'Name' from t", "name", true],
    ["mysql", "select name 'Name', date '2026-01-02' from t", "name", true],
    ["pgsql", "born + interval '1' year < now()", "year", false],
    ["pgsql", "born + interval '1 year' < now()", "interval", false],
    ["sqlite", "cast(a as text) <> ''", "text", false],
    ["pgsql", "NET > 1", "net", true],
])("%s: %s speaks of %s: %s", (engine, expression, column, expected) => {
    expect(mentions(engine, expression, column)).toBe(expected);
});

// Text between the names must survive unchanged, including comments, strings and line breaks. In
// Oracle, "A" stays because quoted names are compared exactly and the map has a lower-case a.
test.each<[EngineId, string, string]>([
    ["pgsql", "((a < b) AND (EXTRACT(day FROM day) > (1)::numeric))", '((b < a) AND (EXTRACT(day FROM "the day") > (1)::numeric))'],
    ["pgsql", "((addr).a = 'a'::text)", "((addr).a = 'a'::text)"],
    ["mysql", "`a` < `b` + interval 1 day and `day` <> 'it\\'s a'", "`b` < `a` + interval 1 day and `the day` <> 'it\\'s a'"],
    ["mysql", "`a` > 0 or b > timestampdiff(day, day, 'a')", "`b` > 0 or a > timestampdiff(day, `the day`, 'a')"],
    ["pgsql", "(CASE WHEN a THEN day ELSE false END)", '(CASE WHEN b THEN "the day" ELSE false END)'],
    ["pgsql", "(a AT TIME ZONE 'utc'::text) > (b)::time with time zone", "(b AT TIME ZONE 'utc'::text) > (a)::time with time zone"],
    ["sqlite", "A < b -- a\n and [day] > 'a'", "b < a -- a\n and \"the day\" > 'a'"],
    ["mssql", "([a]<[dbo].[a]([b]) AND datepart(day,[day])>(1))", "([b]<[dbo].[a]([a]) AND datepart(day,[the day])>(1))"],
    ["oracle", '"A"*2', '"A"*2'],
    ["mssql", "[a] > \0new and day > 0", "[b] > net and [the day] > 0"],
])("%s: %s under new names is %s", (engine, expression, expected) => {
    // Swapping a and b shows that names are replaced in a single pass: a < b becomes b < a,
    // whereas two passes would give the same name twice. The entries for end and time must never
    // take effect, since these words occur only as syntax or types. The key with the null
    // character is a draft id, which becomes the plain name net.
    const renames = new Map([
        ["a", "b"],
        ["b", "a"],
        ["day", "the day"],
        ["\0new", "net"],
        ["end", "last"],
        ["time", "hour"],
    ]);
    expect(renamedIn(engine, expression, renames)).toBe(expected);
});
