/*
 * Checks completion as a whole: SQL with a marked cursor goes in, and the offers that come out are
 * compared with expected ones. A test makes a completer for an engine, wraps the text in a
 * `ScriptReader` and asks about an offset, which mostly comes from `atCursor`. The first test
 * reads many places from `places.txt` and tolerates a few poor rankings, while the later ones
 * state exact demands beside the code. Nothing here connects to a database, so tables that the
 * script doesn't describe show up as requests for their columns.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { ScriptReader } from "../reader/index.ts";
import { atCursor } from "../testSupport.ts";
import type { Completion } from "./completion.ts";
import { withFunctions } from "./owners.ts";
import { makeCompleter } from "./index.ts";

/**
 * One line of `places.txt`, which has the form `text ~ wanted ~ unwanted ~ best`. The lists are
 * separated by ` ~ ` and their words by spaces, and lists at the end may be left out.
 */
interface Place {
    /**
     * SQL with a mark where the cursor is.
     */
    marked: string;
    /** Each of these must be offered, and for `INT|INTEGER` one of the two. A colon marks a kind of name. */
    wanted: string[];
    /**
     * None of these may be offered. An entry such as `A|B` counts as offered if either word is
     * there. SQLite's places skip this check.
     */
    unwanted: string[];
    /** One of these must be among the first three. */
    best: string[];
}

/** Returns the places in `places.txt` for an engine. The first ones are for all engines. */
function placesOf(engine: EngineId): Place[] {
    // The slice drops whatever precedes the first heading. Each section then begins with the rest
    // of its heading line, and the first one is used for every engine, whatever its heading says.
    const [all, ...others] = readFileSync(join(import.meta.dirname, "places.txt"), "utf8")
        .split(/^== /m)
        .slice(1);
    // The line break in the comparison makes the heading match as a whole, not just its beginning.
    // An engine without a section gets an empty text, which yields no places below.
    const own = others.find((section) => section.startsWith(`${engine}\n`)) ?? "";
    // The first line of each section is its heading, hence the slice. Blank lines are ignored.
    return [all!, own].flatMap((section) =>
        section
            .split("\n")
            .slice(1)
            .filter(Boolean)
            .map((line) => {
                // `SELECT ‸ ~ DISTINCT ~ ~ :column` would not split as intended: an empty list in
                // the middle needs both of its separators complete, with two spaces between the
                // tildes. For the same reason, the SQL itself can't contain a tilde between
                // spaces.
                const [marked, ...lists] = line.split(" ~ ");
                // The defaults cover lists that are left out, and the filter turns an empty one
                // into no words instead of one empty word.
                const [wanted = [], unwanted = [], best = []] = lists.map((list) => list.split(" ").filter(Boolean));
                return { marked: marked!, wanted, unwanted, best };
            }),
    );
}

/** Returns everything that is offered, including kinds of names, best first. */
function offered({ offers, names }: Completion): string[] {
    // These three kinds are left out, since they would otherwise count as something offered where
    // a place wants nothing at all. The others get a colon, so that the kind `table` can't be
    // confused with the keyword TABLE.
    const kinds = names.kinds
        .filter((kind) => !["new", "value", "other"].includes(kind))
        .map((kind) => ({ text: `:${kind}`, score: names.score }));
    // All kinds share one score. Sorting is stable and they are put in front, so a kind precedes a
    // word with an equal score, which matters for the first three places.
    return [...kinds, ...offers].toSorted((one, other) => other.score - one.score).map(({ text }) => text);
}

// Each engine is one test that goes through all of its places before it fails, so a single run
// shows every fault.
test.each(["mssql", "oracle", "pgsql", "mysql", "sqlite"] as const)(
    "the words that people write next in %s are offered, and usually among the first three",
    async (engine) => {
        const { completer } = await makeCompleter(engine);
        const places = placesOf(engine);
        const faults: string[] = [];
        // Counts the places whose ranking is good enough, not the best words themselves.
        let best = 0;
        for (const place of places) {
            const { text, offset } = atCursor(place.marked);
            const found = offered(completer.at(new ScriptReader(text, engine), offset));
            // The comparison is exact, including upper and lower case, and one of the alternatives
            // is enough: `INT|INTEGER` holds if just INTEGER is found.
            const has = (one: string): boolean => one.split("|").some((word) => found.includes(word));
            // A `-` isn't a word to look for. It means that nothing may be offered, so everything
            // found counts as too much below.
            const missing = place.wanted.filter((one) => one !== "-" && !has(one));
            // Without a grammar, many words are offered only because they are common after such words.
            const tooMuch = place.wanted.includes("-") ? found : engine === "sqlite" ? [] : place.unwanted.filter(has);
            // A fault is recorded instead of thrown, and the message names at most five surplus
            // words, since a place that wants nothing may get hundreds.
            if (missing.length > 0 || tooMuch.length > 0) {
                faults.push(
                    `${place.marked} misses ${missing.join(" ") || "nothing"}, has ${tooMuch.slice(0, 5).join(" ") || "nothing"} too much`,
                );
            }
            // A place without a `best` list counts as a success, so adding such places raises the
            // share. Otherwise, one match among the first three is enough.
            best += place.best.length === 0 || place.best.some((one) => found.slice(0, 3).includes(one)) ? 1 : 0;
        }
        // Comparing with an empty list, rather than checking the length, makes the failure print
        // the messages.
        expect(faults).toEqual([]);
        // The limit itself isn't enough: of 100 places, 90 fail and 91 pass. Without any places,
        // the share is NaN, which fails too, so an empty file can't go unnoticed.
        expect(best / places.length).toBeGreaterThan(0.9);
    },
    120_000,
);

// The lists are compared in full and in order, so these expectations also fix the ranking and rule
// out further columns or tables.
test("names from the script are offered with their types, the nearest first", async () => {
    const { completer } = await makeCompleter("sqlite");
    // The name with a space shows that a column keeps its quotes when it is inserted, although its
    // plain name is used for matching.
    const tables = 'CREATE TABLE book (id INTEGER, title TEXT, "sold on" TEXT);\n';
    // Returns each column or table as it would be inserted, followed by its detail, and then a `?`
    // with each table whose columns must come from elsewhere.
    const offersAt = (marked: string): string[] => {
        const { text, offset } = atCursor(marked);
        const { offers, columnsOf } = completer.at(new ScriptReader(text, "sqlite"), offset);
        // Keywords and functions are dropped here, since their number depends on the grammar and
        // not on the script.
        const names = offers.filter(({ kind }) => kind === "column" || kind === "table");
        // `written` is set just where the inserted text differs from the name, so the name is its
        // default. Trimming removes the space that a missing detail leaves, as with `c`.
        return [
            ...names.map(({ text, written = text, detail = "" }) => `${written} ${detail}`.trim()),
            ...columnsOf.map(({ table }) => `? ${table.join(".")}`),
        ];
    };
    // The alias leads to the table, and the columns keep the order of their declaration.
    expect(offersAt(`${tables}SELECT b.‸ FROM book b`)).toEqual(["id INTEGER", "title TEXT", '"sold on" TEXT']);
    // Without a FROM, the columns of the script's tables are offered with the table behind the
    // type. `id` stays in the list although `ti` is typed, because the completer doesn't filter by
    // the typed letters.
    expect(offersAt(`${tables}SELECT ti‸`)).toEqual(["id INTEGER book", "title TEXT book", '"sold on" TEXT book']);
    // The tables are known in the order `book`, `c`, and later ones lose less: `book` loses 2/1000
    // of a point and `c` 1/1000, so `c` comes first.
    expect(offersAt(`${tables}WITH c AS (SELECT 1 AS one) SELECT 1 FROM ‸`)).toEqual(["c", "book"]);
    // `other` isn't created in the script, so its columns can't be offered, but its alias `o` can.
    // The query `c` supplies its result `one`.
    expect(offersAt(`WITH c AS (SELECT 1 AS one) SELECT ‸ FROM c, other o`)).toEqual(["one", "c", "o", "? other"]);
    // Inside a string, even a letter that begins a known name brings nothing.
    expect(offersAt("SELECT 'b‸' FROM book")).toEqual([]);
});

// Each row has an engine, a text and the whole expected answer. Plain words are offered columns,
// and `?` precedes a table that the rows belong to but whose columns the script doesn't show.
test.each<[EngineId, string, string]>([
    ["oracle", "declare r emp%rowtype; begin x := r.‸ end;", "? emp"],
    ["oracle", "begin for r in (select a, b from t) loop x := r.‸ end loop; end;", "a b"],
    ["oracle", "create trigger t before insert on hr.emp for each row begin :new.‸", "? hr.emp"],
    ["mssql", "UPDATE x SET a = 1 OUTPUT inserted.‸ FROM dbo.t x", "? dbo.t"],
    ["mssql", "CREATE TRIGGER g ON dbo.t AFTER UPDATE AS UPDATE u SET a = deleted.‸", "? dbo.t"],
    ["pgsql", "INSERT INTO t (a) VALUES (1) ON CONFLICT (a) DO UPDATE SET a = EXCLUDED.‸", "? t"],
    ["pgsql", "SELECT v.‸ FROM (VALUES (1, 2)) AS v (a, b)", "a b"],
    ["mysql", "CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW SET NEW.‸", "? t"],
])(
    "in %s the dot in %j brings the columns of the row",
    async (engine, marked, expected) => {
        const { completer } = await makeCompleter(engine);
        const { text, offset } = atCursor(marked);
        // Both parts are needed: a loop over `select a, b` yields offers, whereas `emp%rowtype`
        // yields just the name of a table to look up.
        const { offers, columnsOf } = completer.at(new ScriptReader(text, engine), offset);
        // The joined text must be equal, so a stray keyword behind the dot or a different order
        // fails. A schema is kept, as in `? hr.emp`.
        expect([...offers.map(({ text }) => text), ...columnsOf.map(({ table }) => `? ${table.join(".")}`)].join(" ")).toBe(expected);
    },
    120_000,
);

/** With one letter typed or none, this must be among the first five. */
test.each<[EngineId, string, string]>([
    ["pgsql", "CREATE FUNCTION f(p_id int, p_name text) RETURNS int LANGUAGE plpgsql AS $$ DECLARE v int; BEGIN RETURN p‸", "p_id p_name"],
    ["pgsql", "DO $$ DECLARE total int; BEGIN IF t‸ > 5 THEN NULL; END IF; END $$", "total"],
    ["pgsql", "DO $$ DECLARE total int; a int; BEGIN total := a + 1; a := t‸", "total"],
    ["pgsql", "DO $$ DECLARE total int; BEGIN SELECT 1 INTO ‸ FROM u; END $$", "total"],
    ["pgsql", "DO $$ DECLARE total int; c refcursor; BEGIN FETCH c INTO ‸", "total c"],
    ["pgsql", "DO $$ DECLARE total int; BEGIN t‸", "total"],
    ["pgsql", "SELECT * FROM gen‸", "GENERATE_SERIES"],
    ["pgsql", "SELECT c‸", "COUNT COALESCE CAST"],
    ["pgsql", "CREATE TABLE t (a int, b int); CREATE TABLE u (b int, c int); SELECT * FROM t JOIN u USING (‸", "b"],
    ["mysql", "CREATE PROCEDURE p() BEGIN DECLARE x int; DECLARE c CURSOR FOR SELECT 1; FETCH c INTO ‸", "x"],
    ["mysql", "CREATE PROCEDURE p() BEGIN DECLARE x int; DECLARE c CURSOR FOR SELECT 1; OPEN ‸", "c"],
    ["oracle", "create table x as select a, b from t; create view v as select 1 c from dual; select * from ‸", "x v"],
    ["oracle", "create table x as select a, b from t; select ‸ from x", "a b"],
    ["mssql", "CREATE TABLE t (a int, b int)\nGO\nSET NOCOUNT ‸", "ON OFF"],
    ["mssql", "CREATE PROC dbo.p @from date, @to date AS SELECT 1\nGO\nEXEC dbo.p ‸", "@from @to"],
    ["mssql", "CREATE TABLE t (a int)\nDECLARE @x int\nINSERT INTO t (a) VALUES (‸", "@x"],
    ["mssql", "IF @a = 1 SELECT 1 e‸", "ELSE"],
    ["mssql", "CREATE TRIGGER g ON t AFTER UPDATE AS IF UPDATE(a) o‸", "OR"],
    ["mssql", "DECLARE @a int; EXEC p\ns‸", "SELECT SET"],
    ["mssql", "DECLARE @a int; FETCH NEXT f‸", "FROM"],
    ["mssql", "MERGE dbo.t WITH (HOLDLOCK) AS target USING u AS source ON target.a = s‸", "source"],
    ["mssql", "IF @@r‸", "@@ROWCOUNT"],
    ["mssql", "SET @a = c‸", "CAST CONVERT CHARINDEX"],
    ["mssql", "INSERT INTO t (a, created_by) VALUES (1, s‸", "SUSER_SNAME"],
    ["mssql", "INSERT INTO t (a) VALUES (1); SELECT s‸", "SCOPE_IDENTITY"],
    ["mssql", "SELECT YEAR(a), DATENAME(MONTH, a) FROM t GROUP BY YEAR(a), d‸", "DATENAME"],
    ["mssql", "SELECT name, s‸ FROM sys.objects", "SCHEMA_NAME"],
    ["mssql", "SELECT a FROM t WHERE DATEDIFF(day, a, s‸", "SYSDATETIME"],
    ["mssql", "SELECT SUBSTRING(a, c‸", "CHARINDEX"],
    ["mssql", "SELECT a FROM t WHERE NOT EXISTS (s‸", "SELECT"],
    ["mssql", "SELECT a FROM t WHERE c‸", "CHARINDEX"],
    ["mssql", "CREATE TABLE t (s1 int, s2 int, s3 int, s4 int, s5 int)\nGO\nSELECT s‸(s1) FROM t", "SUM SUBSTRING"],
    ["mssql", "CREATE TABLE t (s1 int, s2 int, s3 int, s4 int, s5 int)\nGO\nSELECT s1, s‸ FROM t GROUP BY s1", "SUM STRING_AGG s1"],
    ["mssql", "SELECT DATEADD(MONTH, DATEFROMPARTS(a, b, c), 0) FROM t GROUP BY DATEADD(MONTH, d‸", "DATEFROMPARTS"],
    ["oracle", "select r‸ from t", "REPLACE"],
    ["pgsql", "SELECT r‸ FROM t", "REPLACE"],
    ["mssql", "SELECT * FROM t GROUP BY a HAVING c‸", "COUNT"],
    ["mssql", "SELECT 1;\n-- What follows.\ns‸", "SELECT SET"],
    ["oracle", "select 1 from dual;\na‸ table t", "ALTER"],
    ["oracle", "declare e emp%‸", "ROWTYPE TYPE"],
    ["oracle", "declare cursor c is select 1 from dual; begin exit when c%n‸", "NOTFOUND"],
    ["oracle", "declare l t_list; begin for i in 1 .. l.‸", "COUNT"],
    ["oracle", "update t set a = s‸", "SYSDATE"],
    ["oracle", `begin ${"x := 1;\n".repeat(2000)} exception when others t‸`, "THEN"],
    [
        "oracle",
        `begin ${"x := 1;\n".repeat(2000)} merge into t using u on (a = b) when matched then update set c = d when not matched t‸`,
        "THEN",
    ],
    ["pgsql", "SELECT * FROM (s‸", "SELECT"],
    ["pgsql", "CREATE FUNCTION f() RETURNS trigger AS $$ b‸", "BEGIN"],
    [
        "pgsql",
        `CREATE FUNCTION f(number int) RETURNS int AS $$ DECLARE name text; BEGIN ${"x := 1;\n".repeat(3000)} x := n‸; RETURN 1; END $$ LANGUAGE plpgsql`,
        "number name",
    ],
    ["pgsql", "DO $$ DECLARE a int; b r‸", "RECORD"],
    ["pgsql", "DO $$ BEGIN FOR r IN s‸ $$", "SELECT"],
    ["pgsql", "DO $$ BEGIN NULL; EXCEPTION WHEN o‸ $$", "OTHERS"],
    ["pgsql", "DO $$ BEGIN NULL; EXCEPTION WHEN others t‸ $$", "THEN"],
    ["pgsql", "CREATE FUNCTION f(p_id int) RETURNS int AS $$ BEGIN EXECUTE 'x' USING p‸", "p_id"],
    ["pgsql", "CREATE FUNCTION f() RETURNS trigger AS $$ BEGIN n‸", "NEW"],
    ["pgsql", "GRANT SELECT, u‸", "UPDATE"],
    ["pgsql", "DO $$ DECLARE a t%r‸", "ROWTYPE"],
    ["pgsql", "DO $$ BEGIN RETURN QUERY s‸", "SELECT"],
    ["pgsql", "DO $$ DECLARE c refcursor; BEGIN OPEN c FOR s‸", "SELECT"],
    ["pgsql", "DO $$ DECLARE c refcursor; BEGIN FETCH c i‸", "INTO"],
    ["pgsql", "SELECT a FROM t WHERE b = a‸", "ANY"],
    ["mssql", "SELECT DATEDIFF(d‸", "DAY"],
    ["mssql", "SELECT a FROM items i WHERE EXISTS (SELECT 1 FROM sales sa JOIN shops sh ON s‸", "sa sh"],
    ["mssql", "SELECT 1 FROM sales sa WHERE EXISTS (SELECT 1 FROM shops sh WHERE sh.id = s‸", "sa sh"],
    ["mssql", "MERGE t USING source AS so ON t.a = so.a WHEN NOT MATCHED THEN INSERT (a) VALUES (s‸", "so"],
    ["oracle", "select seq.n‸ from dual", "NEXTVAL"],
    [
        "oracle",
        "create package body x is procedure log_it (p_place varchar2, p_text varchar2) is begin null; end; procedure y is begin log_it(p_place => 1, p‸",
        "p_text",
    ],
    ["oracle", "declare v_city varchar2(9); begin null; exception when no_data_found then null; when o‸", "OTHERS"],
    ["mysql", "CREATE TRIGGER g BEFORE INSERT ON t FOR EACH ROW SET n‸", "NEW"],
    ["mssql", "CREATE TABLE t (d1 int, d2 int, d3 int, d4 int, d5 int)\nGO\nSELECT d‸ FROM t JOIN departments dep ON d1 = dep.id", "dep"],
    ["mssql", "CREATE TABLE t (a int REFERENCES u, b datetime d‸", "DEFAULT"],
    ["mssql", "CREATE TABLE t (fee int)\nGO\nCREATE TRIGGER g ON t FOR INSERT AS SELECT @a = f‸ FROM inserted", "fee"],
    ["mssql", "CREATE TABLE t (a int, b int)\nGO\nCREATE INDEX i ON dbo.t (a) WHERE b‸", "b"],
    ["mssql", "GRANT SELECT, INSERT ON t t‸", "TO"],
    ["oracle", "create trigger g before insert on t for each row begin :n‸", "NEW"],
    ["oracle", "create trigger g for insert on t compound trigger g_all number; after each row is g_row number; begin g_‸", "g_all g_row"],
    ["mssql", "REVOKE GRANT OPTION FOR SELECT ON t f‸", "FROM"],
    ["oracle", "begin for rec in c loop for idx in 1 .. 2 loop null; end loop; p(r‸", "rec"],
    ["oracle", "declare cursor c is select a, b from t; begin for rec in c loop select x into y from u; p(rec.‸", "a b"],
    ["pgsql", "DO $$ BEGIN FOR idx IN 1 .. 2 LOOP x := i‸", "idx"],
    ["oracle", "create procedure p is begin d‸", "DELETE"],
    ["oracle", "create table c (cost number);create table c1 (a int);create index i on c (nvl(c‸", "cost"],
    ["oracle", "create table t (id number);create trigger g before update of i‸ on t for each row begin null; end;", "id"],
    ["oracle", "declare v1 int; v2 int; v3 int; v4 int; v5 int; v_city int; begin select a, city into v1, v‸", "v_city"],
    ["mssql", "CREATE TABLE t (cost int)\nGO\nIF EXISTS (SELECT 1 FROM t WHERE c‸", "cost"],
    ["mssql", "CREATE TABLE t (cost int)\nGO\nMERGE t USING u ON t.a = u.a WHEN MATCHED THEN UPDATE SET a = 1, c‸", "cost"],
    ["mssql", "ALTER TABLE t WITH NOCHECK ADD CONSTRAINT pk P‸", "PRIMARY"],
    ["mssql", "CREATE TABLE dbo.orders (a int)\nGO\nDELETE FROM dbo.o‸", "orders"],
    ["mssql", "EXEC sp_add @name = 'a', @cost = 1\nEXEC sp_add @c‸", "@cost"],
    ["mysql", "SET @total = 1; SELECT @t‸", "@total"],
    ["mysql", "CREATE TABLE t (a i‸", "INTEGER"],
    ["pgsql", "GRANT i‸", "INSERT"],
    ["pgsql", "CREATE TABLE shop.t (cost int); COMMENT ON COLUMN shop.t.c‸", "cost"],
    [
        "pgsql",
        "CREATE TABLE t (cost int); CREATE FUNCTION f() RETURNS trigger AS $$ BEGIN NEW.c‸ END $$ LANGUAGE plpgsql; CREATE TRIGGER g BEFORE UPDATE ON t FOR EACH ROW EXECUTE FUNCTION f();",
        "cost",
    ],
    ["pgsql", "DO $$ BEGIN FOR r IN EXECUTE q LOOP a := r.cost; b := r.c‸", "cost"],
    [
        "pgsql",
        "CREATE TABLE jobs (a int); CREATE TABLE j1 (a int); CREATE TABLE j2 (a int); CREATE TABLE j3 (a int); CREATE TABLE j4 (a int); CREATE TABLE j5 (job_id int REFERENCES j‸",
        "jobs",
    ],
    ["mssql", "SELECT DB_NAME(a), COUNT(*) FROM t GROUP BY d‸", "DB_NAME"],
    ["mssql", "SELECT a, AVG(b), s‸", "SUM STDEV"],
    ["oracle", "select sum(a) / c‸ from t", "COUNT"],
    // Functions have their place among many columns or variables.
    ["mssql", "CREATE TABLE t (c1 int, c2 int, c3 int, c4 int, c5 int)\nGO\nSELECT c‸ FROM t", "COUNT c1"],
    ["oracle", "declare l_1 int; l_2 int; l_3 int; l_4 int; l_5 int; begin if l‸", "LENGTH l_5"],
    ["oracle", "create table t (t1 int, t2 int, t3 int, t4 int, t5 int); select 1 from t where trunc(t1) = t‸", "TO_DATE"],
    [
        "pgsql",
        "SELECT c‸ FROM t ca JOIN t cb ON 1 = 1 JOIN t cc ON 1 = 1 JOIN t cd ON 1 = 1 JOIN t ce ON 1 = 1 JOIN t cf ON 1 = 1",
        "COUNT ca",
    ],
    ["mssql", "INSERT INTO t (a, created_by) SELECT 1, s‸", "SUSER_SNAME"],
    ["mssql", "BEGIN TRY SELECT 1 END TRY BEGIN CATCH DECLARE @State int = e‸", "ERROR_STATE"],
    ["mysql", "SELECT SIN(a) * c‸ FROM t", "COS"],
    ["pgsql", "SELECT 1 FROM t CROSS JOIN LATERAL u‸", "UNNEST"],
    ["pgsql", "DO $$ DECLARE total int; BEGIN SELECT INTO total c‸ FROM t", "COUNT"],
    ["pgsql", "DO $$ BEGIN RETURN QUERY -- It isn't long.\nSELECT n‸", "NOW"],
    ["pgsql", "DO LANGUAGE 'plpgsql' $$ BEGIN r‸", "RETURN RAISE"],
    // No grammar supports the beginning.
    ["mysql", "BEGIN NOT ATOMIC FOR i IN 1 .. 2 DO CREATE OR REPLACE SEQUENCE s; SELECT a FROM t ORDER ‸", "BY"],
])(
    "in %s %j offers %s among the first",
    async (engine, marked, expected) => {
        const { completer } = await makeCompleter(engine);
        const { text, offset } = atCursor(marked);
        const typed = /[@\w]*$/.exec(text.slice(0, offset))![0].toUpperCase();
        const { offers } = completer.at(new ScriptReader(text, engine), offset);
        // The completer returns offers regardless of the typed letters, so they are filtered here
        // first. `withFunctions` has to come after that, because the `latest` place of a function
        // counts among the names that begin with those letters.
        const found = withFunctions(offers.filter((offer) => offer.text.toUpperCase().startsWith(typed)));
        // The order within the five doesn't matter and other words may be among them, so `COUNT
        // COALESCE CAST` leaves two places free.
        expect(found.slice(0, 5).map((offer) => offer.text)).toEqual(expect.arrayContaining(expected.split(" ")));
    },
    120_000,
);

// Two marks stand in front of the names to look up: `‸` where the routine's parameter is meant,
// and `·` where the inner block's variable hides it. The last mark in each text checks that the
// parameter is visible again after the block ends.
test.each<[EngineId, string]>([
    ["oracle", "create procedure p(a number) is begin x(‸a); declare a varchar2(5); begin x(·a); end; x(‸a); end;"],
    [
        "pgsql",
        "CREATE FUNCTION f(a number) RETURNS int AS $$ BEGIN x(‸a); DECLARE a varchar2(5); BEGIN x(·a); END; x(‸a); END $$ LANGUAGE plpgsql;",
    ],
    ["mysql", "create procedure p(a number) begin set @x = ‸a; begin declare a varchar2(5); set @x = ·a; end; set @x = ‸a; end"],
])(
    "in %s %j a name means what its block declares",
    async (engine, marked) => {
        const { completer } = await makeCompleter(engine);
        // Each mark becomes one space, not nothing, so that the positions found in the marked text
        // stay valid in the text that is read.
        const reader = new ScriptReader(marked.replaceAll(/[‸·]/g, " "), engine);
        for (const { index, 0: mark } of marked.matchAll(/[‸·]/g)) {
            // The name starts one character behind its mark. If no meaning is found, the type is
            // undefined and the comparison fails.
            expect(completer.meaningAt(reader, index + 1)?.type).toBe(mark === "·" ? "varchar2(5)" : "number");
        }
    },
    120_000,
);

// To PostgreSQL, the body between `$$` is a string, so this fails if the completer treats it like
// other strings, in which it offers nothing.
test("completion works in the text of a PostgreSQL routine", async () => {
    const { completer } = await makeCompleter("pgsql");
    const { text, offset } = atCursor(
        "CREATE FUNCTION f(a int) RETURNS int AS $$ DECLARE b text; BEGIN\n  SELECT x FROM t WHERE ‸ END $$ LANGUAGE plpgsql;",
    );
    const { offers } = completer.at(new ScriptReader(text, "pgsql"), offset);
    // The list is ordered: the variable of the body precedes the parameter from the head, which
    // lies outside the `$$`.
    expect(offers.filter(({ kind }) => kind === "variable").map(({ text, detail }) => `${text} ${detail}`)).toEqual(["b text", "a int"]);
    // Variables alone would not show that the WHERE is understood, so a word that begins a
    // condition must be there as well.
    expect(offers.some(({ text }) => text === "EXISTS")).toBe(true);
}, 120_000);

// The text mixes declarations with lookalikes. In `select a as b into y`, two names stand side by
// side like a variable and its type, and `t_list` is declared but is a type.
test("no words of statements are taken for variables", async () => {
    const { completer } = await makeCompleter("oracle");
    const { text, offset } = atCursor(
        `create package body p as
  g_count number;
  cursor c is select a from t;
  type t_list is table of number;
  procedure q (x number) is
    y date;
  begin
    select a as b into y from t;
    if x = 1 then null; end if;
    ‸`,
    );
    const { offers } = completer.at(new ScriptReader(text, "oracle"), offset);
    const names = offers.filter(({ kind }) => kind === "variable").map((offer) => offer.text);
    // A package variable, a cursor, a parameter and a local variable are all that may remain.
    // Sorting takes the ranking out of this test.
    expect(names.toSorted()).toEqual(["c", "g_count", "x", "y"]);
}, 120_000);

// The place matters, not just the colon: in the body of a row trigger, `:n` must offer NEW, as one
// of the rows above demands.
test("in Oracle, nothing is suggested in place of a variable's name in a query, since the user chooses it", async () => {
    const { completer } = await makeCompleter("oracle");
    const { text, offset } = atCursor("select a from t where b = :n‸");
    // Just the offers are compared, so the kinds of names in the same answer are left open.
    expect(completer.at(new ScriptReader(text, "oracle"), offset).offers).toEqual([]);
}, 120_000);

// What is offered doesn't matter here. The test fails if the call throws, for example because of
// too deep a recursion, or if it exceeds the time limit.
test("thousands of invalid characters don't stop the suggestions", async () => {
    const { completer } = await makeCompleter("mssql");
    // Each backtick is followed by a space, so the 3000 of them stand apart. The cursor is at the
    // very end, behind all of them, and therefore needs no mark.
    const text = `SELECT ${"` ".repeat(3000)}`;
    // Every completion has this list, even an empty one, so the assertion merely confirms that an
    // answer came back.
    expect(completer.at(new ScriptReader(text, "mssql"), text.length).names.kinds).toBeDefined();
}, 120_000);
