/*
 * Tests how scripts are split into statements, and which text of them is sent. The first test
 * joins random statements with separators that suit their engine, then looks up a random position
 * inside each one and expects that statement back. The second marks a selection or a cursor in a
 * short script, passes it through chosenPieces and serverText, and compares the result with the
 * expected texts. Both go through ScriptReader, so a wrong boundary there can fail either of them.
 */
import { expect, test } from "vitest";
import { samplesOf } from "../completion/samples.ts";
import type { EngineId } from "../engines.ts";
import { randomNumbers } from "../testSupport.ts";
import { batchStatements } from "./batchStatements.ts";
import { chosenPieces, ScriptReader, serverText, type Command } from "./index.ts";

/** Statements with parts that look like the start or end of another one. */
const statements: Record<EngineId, string[]> = {
    mssql: [
        "UPDATE dbo.Import SET Separator = ';' WHERE Id = 5",
        "DELETE FROM dbo.Import WHERE Separator = ';' AND [End] = 'else' AND Id = 5",
        "EXEC dbo.SetState 'close', 5",
        "IF @done = 0 BEGIN PRINT 'Begin' END",
        "IF @sql <> '' EXEC(@sql)",
        "DELETE FROM dbo.Orders WHERE [Begin] = N'case'",
        "BULK INSERT dbo.Import FROM 'a;b.csv' WITH (FIELDTERMINATOR = ';')",
        "ALTER TABLE t ADD CONSTRAINT f FOREIGN KEY (a) REFERENCES u (a) ON DELETE SET NULL ON UPDATE CASCADE",
        "ALTER TABLE t DROP CK_Price",
        "ALTER INDEX ix ON t REBUILD",
        "ALTER DATABASE Shop SET RECOVERY FULL",
        "ALTER DATABASE Shop SET SINGLE_USER WITH ROLLBACK IMMEDIATE",
        "DROP DATABASE Shop",
        "DECLARE c CURSOR FOR SELECT Send, Throw FROM t WHERE Receive = 1 FOR UPDATE OF a",
        "SELECT a FROM t LEFT MERGE JOIN u ON t.a = u.a ORDER BY a OFFSET 1 ROWS FETCH NEXT 2 ROWS ONLY",
        "FETCH NEXT FROM c",
        "BEGIN TRY SELECT CASE WHEN 1 = 1 THEN 'end' END; END TRY BEGIN CATCH THROW; END CATCH",
        "BEGIN TRAN",
        "INSERT t (a) OUTPUT inserted.a SELECT a FROM u",
        "INSERT t (a) VALUES (1), (2)",
        "INSERT INTO t (a) (SELECT a FROM u)",
        "INSERT INTO t SELECT a FROM u",
        "ALTER TABLE t DISABLE TRIGGER a, b",
        "DISABLE TRIGGER dbo.a, b ON t",
        "ALTER FULLTEXT INDEX ON t ENABLE",
        "ALTER AVAILABILITY GROUP g GRANT CREATE ANY DATABASE",
        "GRANT SELECT ON t TO u",
        "SET @a = 1",
        "SELECT 1 UNION ALL SELECT 2 /* ; */ WHERE 'x' = \"y;\" -- it's\n AND 1 = 1",
        "MERGE t USING s ON t.a = s.a WHEN MATCHED AND s.b = ';' THEN UPDATE SET b = 1 WHEN NOT MATCHED THEN INSERT (a) VALUES (1);",
        "WITH late AS (SELECT 1 a) INSERT INTO r (a) SELECT a FROM late",
        "SET NOCOUNT ON",
        "SELECT a FROM t ORDER BY No",
        "SELECT a AS Before, b After FROM t",
        "SELECT a FROM t WHERE a > After",
    ],
    pgsql: [
        "create function days(begin date, finish date) returns int language sql as $$ select finish - begin; $$",
        "drop table a",
        "create function f(a int) returns int begin atomic select case when a = 1 then ';' end; select begin.\"end\" from begin; end",
        "create or replace procedure begin() language sql as 'select 1;'",
        "create rule r as on insert to t do also (insert into a values (';)'); delete from b)",
        "update t set separator = ';', \"a;b\" = E'\\';' where id = 5 /* ; /* ; */ ; */ and a = $x$;$$;$x$",
    ],
    mysql: [
        "create trigger a before insert on t for each row update u set begin = 1, end = 2",
        "create trigger b before insert on t for each row begin update u set end = if(new.a, 1, 2); delete from v; end",
        "create trigger c before insert on t for each row if new.a is null then set new.a = case when 1 then 2 end; end if",
        "if exists (select ';') then delete from a; else select if(1, 2, 3); end if",
        "for i in 1..3 do delete from a where b = i; end for",
        "create procedure if not exists p(begin int) x: loop repeat set @a = 1; until @a end repeat; leave x; end loop",
        "create function f() returns int deterministic return if(1, 2, 3)",
        'create function g() returns int language javascript as $a$ const b = "it\'s"; return 1; $a$',
        "create procedure r() begin select sql_calc_found_rows if(a, 1, 2), repeat('a', 2) from t where case a when 1 then 1 end for update; end",
        "create procedure q() begin case @a when 1 then select 1; else begin end; end case; if exists (select 1) then select 2; end if; end",
        "begin not atomic select 1; end",
        "insert into t values (\\N, 1)",
        "update t set `a;b` = \"it's;\", c = 'a\\';' where id = 5 /* ; */ and 1 = 1 # ;\n or 1 = 2",
    ],
    sqlite: [
        "create trigger a after insert on t begin update u set end = case when 1 then ';' end; delete from v; end",
        "create temp trigger b after insert on t when new.begin begin select 1; end",
        "update t set [a;b] = ';', `c;` = 1 where \"d;\" = 5 /* ; */ and 1 = 1 -- ;\n or 1 = 2",
    ],
    oracle: [
        "update t set separator = ';', \"a;b\" = q'[';]' where id = 5 /* ; */ and 1 = 1",
        "begin\n  if a then null; end if;\n  prompt := case when b then 'end;' end;\n  delete from c;\nend;",
        "create table begin_end (a number)",
        "create function f return number is\n  procedure q;\n  procedure q is begin null; end q;\nbegin\n  return 1;\nend f;",
        "create package p is\n  procedure q;\n  cursor c is select 1 from dual;\nend;",
        "create package body p is\n  procedure q is begin loop exit; end loop; end;\nbegin\n  q;\nend p;",
        "create package body p is\n  procedure q is begin null; end;\nbegin\n  begin q; exception when others then null; end;\n  q;\nend p;",
        "create trigger t for insert on u compound trigger\n  before each row is begin null; end before each row;\nend t;",
        "create type body o as member function f return number is begin return 1; end; end;",
        "create type o as object (a number, member function f return number);",
        "create function g(a number) return number as language java name 'A.g(int) return int';",
        "create function h return number as mle language javascript {{ const a = 1; return a; }};",
        "with function f return number is begin return 1; end; select f from dual",
    ],
};
/**
 * The cast is needed because Object.keys returns plain strings. The Record type above demands an
 * entry for each EngineId, so a new engine can't be left out of the tests.
 */
const engines = Object.keys(statements) as EngineId[];

/** Returns the statements in the everyday scripts, and those above. */
async function allStatements(engine: EngineId): Promise<string[]> {
    // This is a copy, since the pushes below would otherwise add the samples to the shared list.
    const found = [...statements[engine]];
    for (const script of await samplesOf(engine)) {
        for (const piece of new ScriptReader(script, engine).pieces) {
            // A batch with SQLCMD commands between its lines is left out, and so are pieces with
            // rows.
            if (piece.kind === "statement" && !piece.rows && !piece.commands) {
                // In SQL Server a piece is a whole batch, which may hold several statements, so it
                // is split further. For the other engines the piece itself is taken as the
                // statement.
                const spans = engine === "mssql" ? batchStatements(script, piece) : [piece];
                found.push(...spans.map(({ start, end }) => script.slice(start, end)));
            }
        }
    }
    return found;
}

/**
 * The comments hold quotes, semicolons and block words that must not count. Each entry starts with
 * white space and has a line break after any line comment, so it neither sticks to the text before
 * it nor swallows the next statement.
 */
const between = ["\n", "\n\n", " -- it's; begin\n", '\n/* end; " */\n', "\n-- select 1;\n\t"];
/**
 * SQL Server accepts these only as the sole statement of a batch. PROC has no word boundary behind
 * it, so it covers PROCEDURE too.
 */
const needsOwnBatch = /^CREATE\s+(?:OR\s+ALTER\s+)?(?:FUNCTION|PROC|TRIGGER|VIEW)/i;

test.each(engines)("a script in %s is split into the statements that it was made of", async (engine) => {
    const known = await allStatements(engine);
    const random = randomNumbers(3);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    for (let run = 0; run < 1000; run++) {
        // Two to six statements are drawn, so each script has at least one boundary. The same
        // statement may be drawn twice, which is why positions are recorded instead of searched
        // for.
        const chosen = Array.from({ length: 2 + random(5) }, () => pick(known));
        let text = "";
        const starts = chosen.map((statement, at) => {
            text += pick(between);
            const start = text.length;
            // The next statement matters as well: a GO has to stand before a CREATE VIEW, not just
            // after it. Behind the last statement there is only the empty text, which doesn't
            // match.
            const isAlone = needsOwnBatch.test(statement) || needsOwnBatch.test(chosen[at + 1] ?? "");
            // A separator must be valid for both neighbours. In SQL Server none is needed, except
            // that a WITH requires a semicolon before it. In Oracle, a statement that already ends
            // with a semicolon gets no second one, and Java source can only end at a slash,
            // because semicolons belong to the code.
            const ends = {
                mssql: isAlone ? ["\nGO"] : /^WITH/i.test(chosen[at + 1] ?? "") ? ["\n;"] : ["", "\nGO 2"],
                pgsql: [";", "\n;", " \\gx"],
                mysql: [";", "\n;", " \\G"],
                sqlite: [";", "\n;", "\n/\n"],
                oracle: [...(statement.endsWith(";") ? ["", "\n\n"] : / java source /i.test(statement) ? [] : [";", "\n;"]), "\n/\n"],
            };
            text += statement + pick(ends[engine]);
            return start;
        });
        const reader = new ScriptReader(text, engine);
        const found = chosen.map((statement, at) => {
            // The position can fall into a string, a comment or a nested block, and the outer
            // statement must still be found.
            const { start, end } = reader.statementAt(starts[at]! + random(statement.length))!;
            return text.slice(start, end);
        });
        const withoutMark = (statement: string): string => (engine === "mssql" ? statement.replace(/\s*;$/, "") : statement);
        expect(found.map(withoutMark), text).toEqual(chosen.map(withoutMark));
    }
});

/**
 * Returns what the server gets for «a selection», for the statement at the cursor ‸, or else for the whole script. `<file>` is replaced by
 * a file's text.
 */
function sent(engine: EngineId, marked: string): string[] {
    const text = marked.replaceAll(/[«»‸]/g, "");
    // Nothing is removed before the first mark, so its index is also valid in the text without
    // marks.
    const cursor = marked.search(/[«‸]/);
    // The opening mark is gone from the text, so the closing one's index is one too high. In
    // `update t set a = 1 «where»` the marks are at 19 and 25, which gives 19 to 24. Without a
    // closing mark, the maximum makes the selection empty. A row without any marks gets -1
    // throughout and stands for the whole script.
    const selection = { start: cursor, end: Math.max(cursor, marked.indexOf("»") - 1), cursor };
    const { pieces } = chosenPieces(new ScriptReader(text, engine), selection, marked.includes("‸") ? "statement" : "script");
    // The first callback supplies no value, and `$(n)` is expected to stay as written. The second
    // turns `:r where.sql` into `<where.sql>` and any other command into an empty text.
    const [none, file] = [() => undefined, ({ name, arguments: path }: Command) => (name === ":r" ? `<${path}>` : "")];
    // Pieces that are commands yield an empty list, which flatMap drops, so a `:setvar` piece
    // leaves no entry.
    return pieces.flatMap((piece) => (piece.kind === "statement" ? serverText(text, engine, piece, none, file).text : []));
}

// Some rows differ only in their marks: with the cursor in the DELETE the file of `:r` is left
// out, and with the cursor in the `:r` line only the file is sent. A selection inside a string or
// comment is read as a script of its own. In Oracle, `delete from a;` loses its semicolon, while a
// PL/SQL block keeps the one after its END.
test.each<[EngineId, string, string[]]>([
    ["mssql", "USE Shop\n:setvar x 5\n«DELETE FROM dbo.Orders WHERE Id=5;»", ["DELETE FROM dbo.Orders WHERE Id=5;"]],
    ["mssql", "USE Shop\n:setvar n O'Brien\nDELETE ‸FROM t WHERE n = '$(n)' SELECT 1", ["DELETE FROM t WHERE n = '$(n)'"]],
    ["mssql", "DELETE FROM t‸\n:r where.sql\nSELECT 1", ["DELETE FROM t\n<where.sql>"]],
    ["mssql", "SELECT 1\nDELETE t\nGO\n:r a.sql\nSELECT 2", ["SELECT 1\nDELETE t", "<a.sql>\nSELECT 2"]],
    ["mssql", ":r a.sql\nSELECT 1\nDELETE ‸t", ["DELETE t"]],
    ["mssql", ":r a‸.sql\nSELECT 1\nDELETE t", ["<a.sql>"]],
    ["mssql", "EXEC('«SELECT 1»')", ["SELECT 1"]],
    ["oracle", "begin\n  «delete from a;»\nend;\n/", ["delete from a"]],
    ["oracle", "select 1 from dual;\n«begin null; end;\n/»", ["begin null; end;"]],
    ["pgsql", "/* «select 1; select 2» */ select 3", ["select 1", "select 2"]],
    ["pgsql", "select 1 \\; ‸select 2\\; select 3; select 4", ["select 1 ; select 2; select 3"]],
    ["pgsql", "delete from t \\echo it's\nwhere ‸a = 1; select 2", ["delete from t \nwhere a = 1"]],
    ["mysql", "delimiter //\nselect 0//\n«select 1; select 2//»", ["select 1; select 2"]],
    ["sqlite", "update t set a = 1 «where»", ["where"]],
])("in %s what is sent of %j is what was marked", (engine, marked, expected) => {
    expect(sent(engine, marked)).toEqual(expected);
});
