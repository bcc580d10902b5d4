/*
 * Tests the DDL writers and the scripts made from their statements. Where a database is available,
 * a schema is created, read, written as DDL and created again, and both structures must be equal.
 * For the example catalogs of two engines, the editor's own check has to accept the script
 * instead. The last test compares the scripts for Oracle's console with exact texts.
 */
import { afterAll, expect, test, vi } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import { scriptMakers } from "../../language/scripts.ts";
import { exampleSchemas } from "../../tools/exampleSchemas.ts";
import { exampleMssqlCatalog, exampleOracleCatalog } from "../../tools/exampleCatalogs.ts";
import { openTestDatabases } from "../../tools/testDatabases.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import { schemaDdl } from "./schemaDdl.ts";
import { consoleScript, scriptText } from "./scriptText.ts";

/**
 * Has to be awaited before the tests are declared, because `test.each` and `test.runIf` need the
 * list of engines at that moment.
 */
const { engines, make, within, end } = await openTestDatabases();
afterAll(end);

/** Runs the statements in a new database and returns its structure. */
const made = async (engine: EngineId, name: string, statements: readonly string[]): Promise<DatabaseSchema> =>
    within(await make(engine, name, statements), schemaReaders[engine]);

/** Without definers: the copy's objects belong to the login that creates them. */
const byName = ({ objects }: DatabaseSchema): Record<string, unknown> =>
    Object.fromEntries(
        objects.map(({ options: { definer: _definer, ...options }, ...object }) => [
            `${object.kind} ${object.schema}.${object.name}(${object.signature})`,
            { ...object, options },
        ]),
    );

test.each(engines)("the DDL of a schema creates the same schema in an empty database: %s", async (engine) => {
    // Each line of the example is one statement, so none may contain a line break.
    const original = await made(engine, "original", exampleSchemas[engine]!.trim().split("\n"));
    const { statements, missing } = schemaDdl(engine, original.objects);
    const copy = await made(engine, "copy", statements);
    // The objects are compared by name, so their order in the two databases doesn't matter.
    expect(byName(copy)).toEqual(byName(original));
    expect(missing).toEqual([]);
    const script = scriptText(engine, statements);
    // The reader must find the same statements in the joined script, without the marks that
    // separate them.
    const pieces = piecesOf(script, engine).filter(({ kind }) => kind === "statement");
    expect(pieces.map(({ start, end }) => script.slice(start, end))).toEqual(statements.map((statement) => statement.trim()));
});

test.runIf(engines.includes("pgsql"))("expressions that PostgreSQL rewords once aren't reworded again", async () => {
    // PostgreSQL stores a parsed form of these expressions, so what it returns differs from what
    // was written: the list after IN comes back as a comparison with an array.
    const script = [
        "create table public.states (code varchar(10) check (code in ('a', 'b')), n int default null::integer)",
        "create view public.nothing as select null::integer as n, code from public.states where code in ('a', 'b')",
    ];
    const first = await made("pgsql", "words", script);
    const second = await made("pgsql", "words_2", schemaDdl("pgsql", first.objects).statements);
    const third = await made("pgsql", "words_3", schemaDdl("pgsql", second.objects).statements);
    // Makes sure that the example is still reworded. Otherwise the next comparison would hold
    // without showing anything.
    expect(byName(second)).not.toEqual(byName(first));
    expect(byName(third)).toEqual(byName(second));
});

test.each([
    [
        "mssql",
        exampleMssqlCatalog,
        ["The function dbo.Tax is left out: it is encrypted or isn't written in SQL, or your login isn't allowed to read its text."],
    ],
    ["oracle", exampleOracleCatalog, ["The trigger HR.EMP_BI is left out: your login isn't allowed to read its text."]],
] as const)("our own editor finds no errors in the DDL of a schema: %s", async (engine, catalog, left) => {
    const { objects } = await schemaReaders[engine](catalog);
    const { statements, missing } = schemaDdl(engine, objects);
    const script = scriptText(engine, statements);
    expect(missing).toEqual(left);
    // The check is a generator. Its steps are of no interest here, but it has to run to its end,
    // because the errors are in the value that it returns.
    const reading = (await scriptMakers[engine]())(script).check();
    let found = reading.next();
    while (!found.done) {
        found = reading.next();
    }
    // Shows 60 characters of the script with each message, so that a failure tells where the error
    // is.
    expect(found.value.errors.map(({ start, message }) => `${script.slice(start, start + 60)}: ${message}`)).toEqual([]);
});

test("Oracle's console reads a script as it is", () => {
    // The view needs both settings, for its "&" and its empty line. The trigger has an empty line
    // as well but needs none, because it is a program.
    const statements = ["CREATE VIEW v AS\n\nSELECT 'R&D' a FROM dual", "CREATE TRIGGER t BEFORE DELETE ON x\n\nBEGIN NULL; END;"];
    expect(consoleScript("oracle", statements)).toBe(`SET DEFINE OFF SQLBLANKLINES ON\n\n${scriptText("oracle", statements)}`);
    expect(consoleScript("oracle", statements.slice(1))).toBe(scriptText("oracle", statements.slice(1)));
    expect(consoleScript("pgsql", statements)).toBe(scriptText("pgsql", statements));
    // The semicolon that ends the comment must not end the statement, so the script turns the
    // terminator off and runs the view with a slash.
    const halved = "CREATE VIEW v AS SELECT a FROM t\n-- WHERE a = 1;\nWHERE a = 2";
    const script = consoleScript("oracle", [halved]);
    expect(script).toBe(`SET SQLTERMINATOR OFF\n${halved}\n.\n/\nSET SQLTERMINATOR ON`);
    expect(piecesOf(script, "oracle").map(({ kind, start, end }) => kind === "statement" && script.slice(start, end))).toContain(halved);
    // The first two lines are joined after their minus. The third keeps its end, since joining it
    // would pull FROM into the comment.
    const minus = "CREATE VIEW v AS SELECT a -\n  b -\n  c d -- x -\nFROM t --\n";
    expect(consoleScript("oracle", [minus])).toContain("SELECT a - b - c d -- x -\nFROM t --\n");
    // In a program, the minus is inside a string, whose line break has to survive.
    const program = "CREATE PROCEDURE p IS BEGIN q('a -\n  b'); END;";
    expect(consoleScript("oracle", [program])).toContain(program);
    // The window writes scripts, too.
    vi.stubGlobal("Buffer", undefined);
    // The repeated part alone has 4000 characters, so the line must be broken to stay below the
    // limit.
    const lines = consoleScript("oracle", [`CREATE VIEW v AS SELECT ${"a + ".repeat(1000)}1 b FROM t`]).split("\n");
    // Comes before the expectation, so that a failure there doesn't leave other tests without
    // `Buffer`.
    vi.unstubAllGlobals();
    expect(Math.max(...lines.map((line) => line.length))).toBeLessThan(2500);
});
