import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { scriptMakers } from "../scripts.ts";
import { isNear } from "./causes.ts";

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

/** What is marked, and what the mark says. */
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
    ["pgsql", "select * form t;", "form", "Unexpected 'form'; expected 'FROM'."],
    ["pgsql", "select (1 + 2 from t;", "(", "This ( is never closed."],
    ["pgsql", "create function f() returns int language sql as $$ selec 1 from t $$;", "selec", "Unexpected 'selec'; expected 'SELECT'."],
    ["mysql", "select a from t odrer by a;", "odrer", "Unexpected 'odrer'; expected 'ORDER'."],
    ["mysql", "select form from t where ;", ";", "Unexpected ';'"],
])("in %s the cause of an error is marked: %s", async (engine, text, culprit, message) => {
    const reading = (await scriptMakers[engine]())(text).check();
    let step = reading.next();
    while (!step.done) {
        step = reading.next();
    }
    const [error, ...others] = step.value.errors;
    expect([text.slice(error!.start, error!.end), error!.message, others.length]).toEqual([culprit, expect.stringContaining(message), 0]);
});
