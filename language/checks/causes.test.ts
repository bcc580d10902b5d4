import { expect, test } from "vitest";
import type { ScriptError } from "../../grammars/common/parse.ts";
import type { EngineId } from "../engines.ts";
import { scriptMakers } from "../scripts.ts";
import { isNear } from "./repairs.ts";

test.each([
    ["SELECT", "SELEC", true],
    ["FROM", "FORM", true],
    ["WHERE", "WERE", true],
    ["UPDATE", "UPDAET", true],
    ["TABLE", "TABEL", true],
    ["INTO", "INTOO", true],
    ["GROUP", "GRUOP", true],
    ["ORDER", "ODRES", false],
    ["SET", "LET", false],
    ["SELECT", "SLECET", false],
])("%s and %s", (one, other, expected) => {
    expect([isNear(one, other), isNear(other, one)]).toEqual([expected, expected]);
});

/** Returns the only mistake in a text. Fails if there are more or none. */
async function mistakeIn(engine: EngineId, text: string): Promise<ScriptError> {
    const reading = (await scriptMakers[engine]())(text).check();
    let step = reading.next();
    while (!step.done) {
        step = reading.next();
    }
    expect(step.value.errors, text).toHaveLength(1);
    return step.value.errors[0]!;
}

/** The marked text, and the message. */
test.each<[EngineId, string, string, string]>([
    ["mssql", "SELEC * FROM t", "SELEC", "Unexpected 'SELEC'; expected 'SELECT'."],
    ["mssql", "SELECT 1 SELECT * FORM t", "FORM", "Unexpected 'FORM'; expected 'FROM'."],
    ["mssql", "UPDAET t SET a = 1", "UPDAET", "Unexpected 'UPDAET'; expected 'UPDATE'."],
    ["mssql", "SELECT a FROM t WERE b = 1", "WERE", "Unexpected 'WERE'; expected 'WHERE'."],
    [
        "mssql",
        "CREATE PROC p AS BEGIN SELECT 1; IF 1 = 1 BEGIN SELECT CASE WHEN 1 = 1 THEN 2 END; END",
        "BEGIN",
        "This BEGIN is never closed.",
    ],
    ["mssql", "SELECT COUNT(* FROM t WHERE a = 1", "(", "This ( is never closed."],
    ["oracle", "begin\n  begin null; end;\n", "begin", "This begin is never closed."],
    ["oracle", "select a from t were b = 1;", "were", "Unexpected 'were'; expected 'WHERE'."],
    ["oracle", "select * from t pivot (max(a) for b in (1)) odrer by 1;", "odrer", "Unexpected 'odrer'; expected 'ORDER'."],
    ["pgsql", "select * form t;", "form", "Unexpected 'form'; expected 'FROM'."],
    ["pgsql", "select (1 + 2 from t;", "(", "This ( is never closed."],
    ["pgsql", "create function f() returns int language sql as $$ selec 1 from t $$;", "selec", "Unexpected 'selec'; expected 'SELECT'."],
    ["mysql", "select a from t odrer by a;", "odrer", "Unexpected 'odrer'; expected 'ORDER'."],
    ["mysql", "select form from t where ;", ";", "Unexpected ';'"],
    ["pgsql", "create table t (\n  a int not null\n  b text,\n  c date\n);", "b", "Unexpected 'b'; expected ','."],
    ["mssql", "INSERT INTO t (a, b, c) VALUES (1, 2, 3) (4, 5, 6)", "(", "Unexpected '('; expected ','."],
    ["mssql", "CREATE TABLE t (\n  a int NOT NULL\n  b date\n)", "b", "Unexpected 'b'; expected ','."],
    ["mssql", "SELECT a FROM t WHERE a = 1 b = 2 AND c = 3 AND d = 4", "b", "Unexpected 'b'; expected 'AND'."],
    ["oracle", "select t.a, t.b t.c, t.d from t where t.a = 1;", "t", "Unexpected 't'; expected ','."],
    ["mssql", "SELECT a FROM t JOIN u WHERE t.a = 1 AND u.b = 2", "WHERE", "Unexpected 'WHERE'; expected 'ON'."],
    ["mssql", "SELECT a FROM t WHERE\nUPDATE t SET a = 1", "WHERE", "Unexpected end of the statement; expected an expression"],
    ["mssql", "SELECT 1\nWITH c AS (SELECT 1 a) SELECT a FROM c", "WITH", "needs a ';' at its end"],
    ["mssql", "SELECT a FROM (SELECT a FROM t) WHERE a = 1", ")", "needs a name"],
    ["mssql", "SELECT a FROM t WHERE a = 1) AND b = 2", ")", "This ) closes nothing."],
    ["mssql", "IF @a = 1 BEGIN SELECT 1 ELSE BEGIN SELECT 2 END", "BEGIN", "This BEGIN is never closed."],
    ["mssql", "WHILE @a < 5 SET @a += 1; PRINT @a; END", "END", "This END closes nothing."],
    ["oracle", "begin\n  x = 1;\nend;\n/", "=", "Unexpected '='; expected ':='."],
    ["oracle", "begin\n  null;\nend\n/", "end", "needs a ';'"],
    ["oracle", "begin\n  if a then\n    b;\n  else if c then\n    d;\n  end if;\nend;\n/", "if", "This if is never closed."],
    ["oracle", "create procedure p is\nbegin\n  for i in 1 .. 2 loop\n    b;\nend p;\n/", "loop", "This loop is never closed."],
    ["oracle", "create procedure p is\n  v number\nbegin\n  null;\nend;\n/", "begin", "Unexpected 'begin'; expected ';'."],
    ["pgsql", "insert into t values (1, 'it's');", "'", "This ' is never closed."],
    ["pgsql", "select a from t group by a where b = 1;", "where", "Unexpected 'where'; it belongs before 'GROUP BY'."],
    ["mysql", "select a from t\nselect b from t;", "select", "Unexpected 'select'; expected ';'."],
])("in %s the cause of an error is marked: %s", async (engine, text, culprit, message) => {
    const { start, end, message: told } = await mistakeIn(engine, text);
    expect([text.slice(start, end), told]).toEqual([culprit, expect.stringContaining(message)]);
});

test("with nested brackets, the one that should have been closed first is marked", async () => {
    const text = "CREATE TABLE t (a decimal(9, 2 NOT NULL, b date, c int, d text, e int);";
    expect((await mistakeIn("pgsql", text)).start).toBe(text.indexOf("(9"));
});
