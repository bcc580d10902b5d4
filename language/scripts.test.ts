/*
 * Runs the checkers of all five engines on valid, broken and edited texts and compares what they
 * report. A test awaits a maker from `scriptMakers`, builds a script from a text and drains its
 * `check()` through `findingsOf`. Marks are mostly compared by the text they cover, in the order
 * of the script, so a missing, extra or moved mark fails. The later tests hand the previous script
 * to the maker, as an editor would after a change, and expect the same marks as without it.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ScriptError } from "../grammars/common/parse.ts";
import { CheckedScript, type Findings } from "./checks/checkedScript.ts";
import type { EngineId } from "./engines.ts";
import { piecesOf } from "./reader/index.ts";
import { scriptMakers, type Script } from "./scripts.ts";
import { randomNumbers } from "./testSupport.ts";

/**
 * Steps through the generator by hand, because the findings are its return value, which a
 * `for...of` loop would drop. The values before that are only pauses.
 */
function findingsOf(script: Script): Findings {
    const reading = script.check();
    for (;;) {
        const { done, value } = reading.next();
        if (done) {
            return value;
        }
    }
}

/**
 * Drops the number of unchecked parts. A test that uses only this can't tell a part without
 * mistakes from one that was skipped, which is why some tests also look at `unchecked`.
 */
const errorsOf = (script: Script): ScriptError[] => findingsOf(script).errors;

/**
 * Each engine with its grammar's name, which is also the name of a folder and of a file with valid
 * statements. SQLite is absent because it has no parser. `as const` keeps the names literal, so
 * that `surroundings` must have an entry for each grammar.
 */
const dialects = [
    ["mssql", "tsql"],
    ["oracle", "plsql"],
    ["pgsql", "plpgsql"],
    ["mysql", "mysql"],
] as const;

/** The contexts in which a query or another statement can appear. */
const surroundings: Record<(typeof dialects)[number][1], readonly (readonly [kind: RegExp, around: string])[]> = {
    tsql: [
        [/^(?!.*CREATE (?:PROC|FUNC|TRIG|VIEW))(?!.*\bGO\b)/is, "BEGIN TRY SELECT 1; …; SELECT 2 END TRY BEGIN CATCH PRINT 1 END CATCH"],
        [/^(?!.*CREATE (?:PROC|FUNC|TRIG|VIEW))(?!.*;)(?!DBCC.*SELECT|GET)/is, "CREATE PROCEDURE p AS\nIF 1 = 1\n…\nELSE\n…"],
        [/^SELECT(?!.*(?:\bINTO\b|ORDER BY|OPTION|COMPUTE|FOR (?:XML|BROWSE)|;))/is, "INSERT INTO u SELECT * FROM (…) AS x"],
        [/^SELECT(?!.*(?:\bINTO\b|ORDER BY|OPTION|COMPUTE|FOR (?:XML|BROWSE)|;))/is, "WITH c AS (…) SELECT * FROM c"],
    ],
    plsql: [
        [/^select/i, "begin for r in (…) loop null; end loop; end;"],
        [/^select/i, "create view v as …"],
        [/^(?:insert|update|delete|merge)/i, "create procedure p is begin if a then …; end if; end;"],
    ],
    plpgsql: [
        [/^(?:select|with)/i, "CREATE VIEW v AS …"],
        [/^(?:select|with|insert|update|delete|merge)/i, "EXPLAIN ANALYZE …"],
        [/^/, "CREATE FUNCTION f() RETURNS void LANGUAGE sql AS $q$ …; SELECT 1 $q$"],
        [/^/, `CREATE FUNCTION f() RETURNS void LANGUAGE sql AS $q$ …; ${"SELECT 1;\n".repeat(2500)} $q$`],
        [/^(?:select|with|insert|update|delete|merge)/i, "CREATE PROCEDURE p() BEGIN ATOMIC SELECT 1; …; END"],
    ],
    mysql: [
        [
            /^(?!(?:create|alter) .*(?:procedure|function|trigger|event|package)|begin not|use|load)/i,
            "CREATE OR REPLACE PROCEDURE p(a int) BEGIN IF a THEN …; ELSE …; END IF; END",
        ],
        [/^select/i, "INSERT INTO u …"],
    ],
};

// Checks valid code in three steps: whole everyday scripts, then a collection of unusual
// statements in one text, then each of these statements again inside the surroundings that fit it.
// The last step finds statements that are accepted alone but marked inside a block, a view or a
// routine.
test.each(dialects)(
    "valid code is never marked in %s",
    async (engine, dialect) => {
        const makeScript = await scriptMakers[engine]();
        const everyday = join(import.meta.dirname, "../grammars", dialect, "scripts");
        // The file name is passed to `expect`, so a failure says which script was marked.
        for (const file of readdirSync(everyday)) {
            expect(errorsOf(makeScript(readFileSync(join(everyday, file), "utf8"))), file).toEqual([]);
        }
        // Valid texts that the grammar rejects. MariaDB has some of its own.
        const files = dialect === "mysql" ? ["mysql.sql", "mariadb.sql"] : [`${dialect}.sql`];
        const text = files.map((file) => readFileSync(join(import.meta.dirname, "checks/validStatements", file), "utf8")).join("\n");
        // Describes each mark by up to 40 characters before it, the marked text and the message,
        // so that a failure can be understood without counting offsets. `Math.max` keeps a mark
        // near the start from slicing with a negative index, which would count from the end.
        const marksIn = (script: string): string[] =>
            errorsOf(makeScript(script)).map(
                ({ start, end, message }) => `${script.slice(Math.max(0, start - 40), start)}»${script.slice(start, end)}: ${message}`,
            );
        expect(marksIn(text)).toEqual([]);
        // No marks alone would prove little if the parser simply accepted everything. More than
        // five unchecked parts show that the text really has statements that are let through
        // without being understood.
        expect(findingsOf(makeScript(text)).unchecked).toBeGreaterThan(5);
        // Takes only statements, not the commands of a console. The last semicolon is removed
        // because the surroundings bring their own, and because one inside `(…)` would make valid
        // code invalid.
        const statements = piecesOf(text, engine).flatMap((piece) =>
            piece.kind === "statement" ? [text.slice(piece.start, piece.end).replace(/;$/, "")] : [],
        );
        for (const [kind, around] of surroundings[dialect]) {
            const others = statements.filter((statement) => kind.test(statement));
            // Guards against a pattern that fits hardly any statement, with which the next
            // expectation would pass without testing anything.
            expect(others.length).toBeGreaterThan(2);
            // The replacement is a function because `$$` and `$&` have a special meaning in a
            // replacement string, and statements may contain dollar quotes. `replaceAll` fills
            // both places where a surrounding has two, such as the branches of an IF.
            expect(others.flatMap((statement) => marksIn(around.replaceAll("…", () => statement)))).toEqual([]);
        }
        // A parser is slow with its first texts.
    },
    90_000,
);

// Code that can't be judged must give no mark, but has to be counted. In the third text,
// everything is understood, so the count is 0. `SELEC 1;` for SQLite is a mistake that nobody
// reports, and the count of 1 says so.
test.each<[EngineId, string, number]>([
    ["pgsql", "CREATE FUNCTION f() RETURNS int AS $$ BEGIN x := ; END $$ LANGUAGE plpgsql; DO 'x'; SELECT 1;", 2],
    ["pgsql", "CREATE FUNCTION f() RETURNS int AS $$ SELECT info FROM t $$ LANGUAGE sql;", 1],
    ["pgsql", "CREATE FUNCTION f() RETURNS int AS $$ SELECT 1 $$ LANGUAGE sql; CREATE TABLE t (a int);", 0],
    ["sqlite", "SELEC 1;\n.tables", 1],
    ["oracle", "create &what synonym a for b;\nselect &x from t;", 1],
    ["oracle", "create package body p is cursor c is select a from t where b in (1) &x; end;\n/", 1],
])("in %s %j it is said what was not checked", async (engine, text, expected) => {
    // Compares the whole findings, so a mark fails the test even if the count is right.
    expect(findingsOf((await scriptMakers[engine]())(text))).toEqual({ errors: [], unchecked: expected });
});

/** Each marked text, in the order of the script, with its message. */
test.each<[EngineId, string, [string, string?][]]>([
    ["mysql", "SELECT 1;\nSELECT 2 -- the last\n", []],
    ["mssql", "TRUNCATE TABLE db..t;\nDELETE FROM srv.db..t WHER a = 1", [["WHER", "expected 'WHERE'"]]],
    [
        "oracle",
        "begin\n  if a = 1\n    x := 2;\n  end if;\n  for i in 1 .. 2\n    p(i);\n  end loop;\nexception\n  when no_data_found\n    raise;\nend;\n/",
        [
            ["x", "expected 'THEN'"],
            ["p", "expected 'LOOP'"],
            ["raise", "expected 'THEN'"],
        ],
    ],
    ["oracle", "create procedure p is\n  a number;\n  a := 1;\n  if a = 1 then q; end if;\nend;\n/", [["a", "expected 'BEGIN'"]]],
    ["oracle", "create procedure p is\n  a number;\n  if a = 1 then q; end if;\n  a := 1;\nend;\n/", [["if", "expected 'BEGIN'"]]],
    [
        "mysql",
        "DELIMITER //\nCREATE PROCEDURE p()\nBEGIN\n  IF a = 1 SET @b = 2; END IF;\n  WHILE a < 5 SET @b = 3; END WHILE;\nEND//",
        [
            ["SET", "expected 'THEN'"],
            ["SET", "expected 'DO'"],
        ],
    ],
    ["mysql", "SELECT 1;\nSELECT (", [["(", "never closed"]]],
    [
        "mysql",
        "delimiter //\nCREATE PROCEDURE p()\nBEGIN\n  SELECT 'a//b', 1; -- c//d\nEND//\nDELIMITER ;\nSELECT 1; SELECT FROM;",
        [["FROM"]],
    ],
    [
        "mysql",
        "DELIMITER ;;\n/*!50003 CREATE TRIGGER a BEFORE INSERT ON t FOR EACH ROW BEGIN\nSET @a = 1;\nEND */;;\nDELIMITER ;\nSELECT );",
        [[")"]],
    ],
    ["mysql", "SELECT\ndelimiter\nFROM t; SELECT 'it''s\ndelimiter //\n';", []],
    ["mysql", "-----\nSELECT 1\\G\nsource a.sql\nwarnings\nuse shop\nSELECT 1 +\\G", [["", "Unexpected end of the script"]]],
    ["mysql", "SELECT 1;\nSELECT 'a;\nDELETE FROM FROM;", [["'", "This ' is never closed."]]],
    ["mysql", "SELECT a FROM t WHERE b IN ('a, 'b') AND c = 'd';", [["'", "This ' is never closed."]]],
    [
        "oracle",
        "set define on\nselect '&x', &y.z from &owner..t\n/\nbegin p; end;\n/\nexec p(10);\nDEFINE x = 1\nlb update -changelog-file a.xml\nspool a.txt\n@b.sql\ninsert into t values (1 -\n, 2);\nselect from dual\n/",
        [["from"]],
    ],
    ["oracle", "begin\n  select 1 /* into x;\nend;\n/\nselect );", [["/*", "This /* is never closed."]]],
    [
        "pgsql",
        "\\set x 'a'\ncopy t from stdin;\n1\tselect (\n\\.\nselect :x, :'y', :\"z\" from t \\gset\nselect 1\n\\echo (\n, 2;\nselect );",
        [[")"]],
    ],
    // Statements that differ only in their values are parsed once.
    ["mssql", "SELECT 'a\\', 'b'\nGO\nSELECT 'a\\' ) 'b'", [[")"]]],
    ["mysql", "SELECT 1, 'a'; -- it's\nSELECT 2, 'it\\'s'; SELECT # it's\n ) , 'a';", [[")"]]],
    ["oracle", "select 1, q'[it's]' from t;\nselect 2, q'[it's, ']' from t;\nselect 3, q'[it's]', ') from t;", [["'"]]],
    ["pgsql", "SELECT 1, E'it\\'s'; SELECT 2, E'it\\'s' ) , E'a';", [[")"]]],
    ["pgsql", "SELECT 1 /* it's */ , 'a'; SELECT 2 /* it's */ ) 'a';", [[")"]]],
    ["pgsql", "SELECT 1;\n/* forgotten\nDELETE FROM t;", [["/*", "never closed"]]],
    [
        "pgsql",
        "select 1; do $$ begin\ncreate function f() returns int as $$ declare a int; begin return 1; end $$ language plpgsql;\nselect 2;",
        [["$$", "never closed"]],
    ],
    ["sqlite", "-- /* a\nSELECT 1; /* b */ /* forgotten", [["/*"]]],
    ["pgsql", "create function f() returns int language sql as $größe$ select ) $größe$; do E'begin'; select 1;", [[")"]]],
    ["pgsql", "create function f() returns text language sql as E'select \\'a\\'::text';", []],
    [
        "pgsql",
        "create function f() returns int begin atomic select case a when 1 then 2 end form t; return ); end; select 1;",
        [["form"], [")"]],
    ],
    [
        "pgsql",
        "create function f() returns int begin atomic select max(a from t; select 1 form t; select 2; end; select 1;",
        [["("], ["form"]],
    ],
    ["mysql", "x $a$b'", [["x"], ["$a$"], ["'"]]],
    ["oracle", "begin\n  savepoint x\n  update t set a = 1 where b = “x”;\nend;", [["update"], ["“"], ["”"]]],
    ["oracle", "begin\n  selct a into b from t where b = 1 and c = 2;\n  null;", [["begin"], ["selct"]]],
    // One END too many makes the parser reject everything after it.
    [
        "mysql",
        "DELIMITER //\nCREATE PROCEDURE p()\nBEGIN\nIF a THEN DO 1; END; ELSE DO 2; END IF;\nIF b THEN DO 3; ELSE DO 4; END IF;\nEND//",
        [["IF"], ["IF"]],
    ],
    [
        "oracle",
        "create package body p is procedure q is begin if a then b; x\nend if; end;\nprocedure r is v number; begin null; end; end;",
        [["end"]],
    ],
    ["oracle", "CERATE PACKAGE p AS\n c CONSTANT number := 1;\n e EXCEPTION;\nend;\n/\nselect );", [["CERATE"], [")"]]],
    ["oracle", "select 1 from dual;\nbegin\ncreate table t (a number);\ncreate table u (a number);\nselect 2 from dual;", [["begin"]]],
    ["mssql", "BEGIN\n SELECT a FORM t WHERE b = 1 AND c = 2\nEND", [["FORM"]]],
    ["mssql", ":setvar db Shop\nUSE [$(db)];\n:r a.sql\nSELECT $(x)\nGO 5\nSELECT );", [[")"]]],
])("in %s %j has just these marks", async (dialect, text, expected) => {
    // Starts without an earlier script, so each text is read from nothing.
    const found = errorsOf((await scriptMakers[dialect]())(text));
    // Compares the complete list, so the number and order of the marks matter too. A mark at the
    // very end of a script covers no text and is expected as "".
    expect(found.map(({ start, end }) => text.slice(start, end))).toEqual(expected.map(([culprit]) => culprit));
    // Runs after the lists were found equal in length, so `found[index]` exists. Where no message
    // is given, the expected part is "", which any message contains.
    expected.forEach(([, message], index) => expect(found[index]!.message).toContain(message ?? ""));
});

test.each<[EngineId, string, string[]]>([
    ["mssql", "SELECT * FROM t FOR SYSTEM_TIME AS OF @d; SELECT );", [")"]],
    ["mssql", "SELECT a FROM t WERE b = 1", ["WERE"]],
    ["pgsql", "CREATE FUNCTION f() RETURNS int AS $$ SELECT ) $$ LANGUAGE sql;", [")"]],
    ["pgsql", "SELECT info FROM t; SELECT ) FROM t;", [")"]],
    ["oracle", "begin $if $$a $then p $else quite(1 + ) $end; r; end;\n/", [")"]],
    ["oracle", "select mode from t;\nselect ) from t;", [")"]],
    ["sqlite", "SELECT 'a; SELECT 1;", ["'"]],
])("in %s %j a real mistake still shows", async (engine, text, expected) => {
    expect(errorsOf((await scriptMakers[engine]())(text)).map(({ start, end }) => text.slice(start, end))).toEqual(expected);
});

/** These texts would take very long, or be too much at once, if each were read in the plainest way. */
test.each<[EngineId, string, string]>([
    ["mssql", "comments in front of a statement", `${"/* a */ ".repeat(100)}SELECT 1`],
    ["mysql", "blanks behind CREATE", `CREATE${" ".repeat(100)}TABLE t (a int);`],
    ["pgsql", "comments behind FORMAT", `SELECT a AS format ${"/**/".repeat(50)} FROM t;`],
    ["mysql", "joins without ON", `SELECT * FROM a ${"JOIN b ".repeat(300)};`],
    ["mssql", "statements in one batch", "PRINT 1\n".repeat(130_000)],
])("in %s %s take no time", async (engine, _, text) => {
    // Nothing is measured here. Slowness can only show through the time limit of the test runner,
    // while a text that is too much at once would throw.
    expect(errorsOf((await scriptMakers[engine]())(text))).toEqual([]);
});

// Makes 300 small random changes and after each one compares a script that builds on its
// predecessor with one made from nothing. Any difference means that something was reused wrongly
// or that an error wasn't moved along with its statement.
test("a statement is parsed once, even if it moves, and errors stay in the right place", async () => {
    const makeScript = await scriptMakers.mysql();
    const random = randomNumbers(11);
    const parts = [
        "SELECT '🐘' FROM;\n",
        "SELECT 1;\n",
        "UPDATE t SET a = 1\nWHERE b = 2;\n",
        "'",
        "/*",
        "*/",
        ";",
        "\n\n",
        "DELIMITER //\n",
        "//",
    ];
    const statements: string[] = [];
    let script: Script | undefined;
    let errors = 0;
    for (let change = 0; change < 300; change++) {
        // Puts one part at a random place and replaces at most one. In the first 20 of every 30
        // changes, only the three complete statements are added; in the other 10, also quotes,
        // comment marks and delimiters. So change 19 adds a statement, while change 20 may open a
        // string that swallows everything behind it.
        statements.splice(random(statements.length + 1), random(2), parts[random(change % 30 < 20 ? 3 : parts.length)]!);
        const text = statements.join("");
        // Each script builds on the one before, so a mistake in reuse can also carry over into
        // later rounds.
        script = makeScript(text, script);
        const found = errorsOf(script);
        // The text is the message of a failure, since a random script could not be recognized
        // otherwise.
        expect(found, text).toEqual(errorsOf(makeScript(text)));
        errors += found.length;
    }
    // Makes sure that the rounds really produced errors. Comparing empty lists 300 times would
    // prove nothing.
    expect(errors).toBeGreaterThan(100);
});

// Uses `CheckedScript` directly with a reader that only records which statements it is given. This
// shows how much is read again, which the findings can't show.
test("a change only parses the statement around it again", () => {
    const read: string[] = [];
    // `push` returns the new length of the list, so one expression both records the statement and
    // fills the field.
    const makeScript = (text: string, before?: CheckedScript): CheckedScript =>
        new CheckedScript(text, "pgsql", ({ text: statement }) => ({ errors: [], unchecked: 0, length: read.push(statement) }), before);
    // Each statement has its own number, so no two have the same text and none can be spared as a
    // repetition.
    const statements = Array.from(
        { length: 300 },
        (_, number) => `SELECT ${number};
`,
    );
    // The first check has to be drained before the change, since the second script can only reuse
    // what was already read.
    const before = makeScript(statements.join(""));
    errorsOf(before);
    expect(read).toHaveLength(300);
    // Replaces `SELECT 50;` and its line break, 11 characters, by 24 characters. The 249
    // statements after it move by 13 but keep their text, so they must not be read again.
    statements.splice(50, 1, "-- moved\n", "SELECT 1 +\n 1;\n");
    errorsOf(makeScript(statements.join(""), before));
    // Skips the 300 reads of the first check. The one new read has neither the comment before the
    // statement nor its semicolon.
    expect(read.slice(300)).toEqual(["SELECT 1 +\n 1"]);
});

// The text has three mistakes: `stabel` in the head of the routine, `select )` in its body and
// `select 1 +` after it. All of them must be found however long the body is.
test("a long routine in PostgreSQL's SQL is checked like a short one", async () => {
    const makeScript = await scriptMakers.pgsql();
    const marksIn = (many: number): string[] => {
        const text = `create function f() returns text stabel language sql as $$ ${"select 1;\n".repeat(many)} select ); select 2 $$; select 1 +;`;
        // Leaves out the offsets, which differ with the length of the body, so that the marks of
        // both texts can be compared.
        return errorsOf(makeScript(text)).map(({ start, end, message }) => `${text.slice(start, end)}: ${message}`);
    };
    // Without this, the next line would also pass if neither text had any marks.
    expect(marksIn(1)).toHaveLength(3);
    // 2500 repetitions make the body more than 25,000 characters long.
    expect(marksIn(2500)).toEqual(marksIn(1));
});

const queryOf = (columns: readonly string[]): string => `SELECT ${columns.join(",\n")} FROM t;`;

// A mistake is added to column 300, then another to column 700, each time building on the script
// before. The second round must find the new mistake and still have the first one at its place.
test.each(dialects)("in a long query for %s, mistakes are marked at their places after each change", async (engine) => {
    const make = await scriptMakers[engine]();
    const columns = Array.from({ length: 1000 }, (_, index) => `COALESCE(a, b${index}) AS c${index}`);
    let script = make(queryOf(columns));
    expect(errorsOf(script)).toEqual([]);
    // A copy, because the valid columns are needed again at the end.
    const edited = [...columns];
    const places: number[] = [];
    for (const place of [300, 700]) {
        // An `=` before the expression is a mistake at the first character of the column, so the
        // expected place is simply where the column starts.
        edited[place] = `= ${columns[place]}`;
        places.push(place);
        const text = queryOf(edited);
        script = make(text, script);
        // `indexOf` finds the right column because each has its own number in it. The places are
        // searched in the current text, since an edit moves everything behind it by two
        // characters.
        expect(errorsOf(script).map(({ start }) => start)).toEqual(places.map((one) => text.indexOf(edited[one]!)));
    }
    // Going back to the valid query must clear both marks, so no old error may be kept.
    expect(errorsOf(make(queryOf(columns), script))).toEqual([]);
});
