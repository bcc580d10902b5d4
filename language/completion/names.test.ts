/*
 * Checks what can be read from SQL text without a database: the sources a query can use at the
 * cursor, the tables and WITH queries a script makes, and the variables it declares. Those tests
 * split the text into words for the engine first and compare short descriptions in order. The last
 * test works on ready-made offers and checks when a column gets its source's name.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { wordsIn } from "../reader/index.ts";
import { atCursor } from "../testSupport.ts";
import type { Offer } from "./completion.ts";
import { withOwners } from "./owners.ts";
import { QueryNames, sourceNamed, type Source } from "./queryNames.ts";
import { variablesIn } from "./variables.ts";

/**
 * Unknown columns are left out, but a known list without any names shows as `()`, as for `LATERAL
 * (SELECT 2) l`.
 */
const told = ({ name, table, columns }: Source): string =>
    [
        name,
        ...(table ? [`= ${table.join(".")}`] : []),
        ...(columns ? [`(${columns.map(({ name, type }) => (type ? `${name} ${type}` : name)).join(", ")})`] : []),
    ].join(" ");

// The ‸ marks the cursor. Only its own branch of a UNION counts, and sources go from the inner
// query outwards: `b` before `a`, without the `c` of a deeper query. The FROM in `IS DISTINCT FROM
// b` adds no source, and a WHERE behind a table isn't its alias.
test.each<[EngineId, string, string[]]>([
    ["mssql", "SELECT ‸ FROM dbo.[Order Lines] AS l JOIN shop..t ON l.a = t.b, u", ["l = dbo.Order Lines", "t = shop.t", "u = u"]],
    ["mssql", "SELECT 1 FROM a UNION SELECT ‸ FROM b UNION SELECT 1 FROM c", ["b = b"]],
    ["pgsql", "SELECT (SELECT ‸ FROM b WHERE x IN (SELECT 1 FROM c)) FROM a", ["b = b", "a = a"]],
    ["pgsql", "SELECT ‸ FROM (SELECT x, max(y) AS m, s.z FROM s) q, f(1) g, LATERAL (SELECT 2) l", ["q (x, m, z)", "g = f", "l ()"]],
    ["oracle", "SELECT ‸ FROM (a JOIN b USING (k)) JOIN c USING (k) WHERE a IS DISTINCT FROM b", ["a = a", "b = b", "c = c"]],
    ["mssql", "UPDATE x SET ‸ FROM dbo.t AS x", ["x = x", "x = dbo.t"]],
    ["mysql", "INSERT INTO t (a, ‸) VALUES (1)", ["t = t"]],
    ["mysql", "DELETE FROM t WHERE ‸", ["t = t"]],
    ["sqlite", 'SELECT ‸ FROM t LEFT JOIN "u v" WHERE', ["t = t", "u v = u v"]],
    ["mssql", "MERGE INTO t USING (SELECT a FROM s) AS s ON ‸", ["t = t", "s (a)"]],
])("in %s %j reads", (engine, marked, expected) => {
    const { text, offset } = atCursor(marked);
    const names = new QueryNames(text, wordsIn(text, engine));
    // Sources come in groups, which `flat` joins, so this checks their order but not where a group
    // ends.
    expect(names.sourcesAt(offset).flat().map(told)).toEqual(expected);
});

test("of several tables with the same name, the nearest one with the most information counts", () => {
    const { text, offset } = atCursor("UPDATE x SET a = (SELECT ‸ FROM dbo.u y) FROM dbo.t AS x");
    const sources = new QueryNames(text, wordsIn(text, "mssql")).sourcesAt(offset);
    // `X` is written in lower case in the query and also stands there as the bare target of the
    // UPDATE, yet `dbo.t` is found. `u` finds its table although it has the alias `y`.
    expect(["X", "y", "u", "z"].map((name) => sourceNamed(sources, name)?.table?.join("."))).toEqual([
        "dbo.t",
        "dbo.u",
        "dbo.u",
        undefined,
    ]);
});

// Commas inside parentheses, as in `decimal(9, 2)` or `DEFAULT (1, 2)`, don't end a column, and
// `PRIMARY KEY (id)` isn't one. A column list behind a WITH name provides the names that `SELECT
// 1, 2` lacks.
test.each<[EngineId, string, string[]]>([
    [
        "pgsql",
        "WITH RECURSIVE a AS (SELECT x, y + 1 AS z FROM t), b (k, l) AS MATERIALIZED (SELECT 1, 2) SELECT 1",
        ["a (x, z)", "b (k, l)"],
    ],
    [
        "mssql",
        "CREATE TABLE dbo.t (id int NOT NULL, [a b] decimal(9, 2), twice AS id * 2, PRIMARY KEY (id)) DECLARE @t TABLE (v varchar(10) UNIQUE)",
        ["t = dbo.t (id int, a b decimal(9, 2), twice)", "@t (v varchar(10))"],
    ],
    ["sqlite", "CREATE TEMP TABLE IF NOT EXISTS t (a, b text DEFAULT (1, 2), c)", ["t (a, b text, c)"]],
])("in %s %j makes", (engine, text, expected) => {
    const names = new QueryNames(text, wordsIn(text, engine));
    expect([...names.withQueries(), ...names.createdTables()].map(told)).toEqual(expected);
});

test.each<[EngineId, string, string]>([
    [
        "mssql",
        "CREATE PROC dbo.p @Month date, @Dry AS bit = 0 OUTPUT AS BEGIN DECLARE @n decimal(9, 2) = @Dry, @m dbo.T SELECT @n, @q x",
        "@Month date, @Dry bit, @n decimal(9, 2), @m dbo.T",
    ],
    [
        "oracle",
        "create procedure p (a in number, b out nocopy t.c%type) is x constant pls_integer := 1; cursor c (d date) is select 1 from t; y varchar2(9); begin null;",
        "a number, b t.c%type, x pls_integer, c CURSOR, d date, y varchar2(9)",
    ],
    ["pgsql", "create function f(a int, OUT b text) returns int as $$ declare x numeric(5, 1) := 1; begin", "a int, b text"],
    ["pgsql", "declare x numeric(5, 1) := 1; y t%rowtype; begin select 1;", "x numeric(5, 1), y t%rowtype"],
    ["pgsql", "declare x int; begin declare x text; y int; begin null; end; if x then null; end if;", "x int"],
    ["oracle", "create package body p is g number; procedure a(x number) is y date; begin null; end; procedure b is begin", "g number"],
    [
        "mysql",
        "create procedure p (in a int, b text) begin declare x, y int default 0; declare z date; select 1;",
        "a int, b text, x int, y int, z date",
    ],
])("in %s %j declares", (engine, text, expected) => {
    const found = variablesIn(text, engine, wordsIn(text, engine));
    expect(found.map(({ name, type }) => `${name} ${type}`).join(", ")).toBe(expected);
});

const ofSource = (text: string, name: string, distance = 0): Offer => ({ text, kind: "column", score: 1, of: { name, distance } });

test("columns that several sources have are qualified, except for those of the nearest one", () => {
    const offers = [
        ofSource("film_id", "f"),
        ofSource("film_id", '"I"'),
        ofSource("title", "f"),
        ofSource("id", "f"),
        ofSource("ID", "outer", 1),
        { text: "TITLE", kind: "function", score: 1 } as const,
    ];
    // Both sources of `film_id` are equally near, so both are qualified. `id` at distance 0 stays
    // plain, while `ID` at distance 1 needs `outer`. The function `TITLE` has no source and
    // doesn't make `title` ambiguous.
    const written = ["f.film_id", '"I".film_id', "title", "id", "outer.ID", "TITLE"];
    expect(withOwners(offers).map((offer) => offer.written ?? offer.text)).toEqual(written);
});
