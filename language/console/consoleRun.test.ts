/*
 * Checks the steps that `planRun` makes of a script, without a database. `surroundings` supplies
 * scripts and answers from memory and records every question, so a test can compare both what
 * would be sent and what was asked. The table tests go through `planned`, which turns steps into
 * short strings, while the later tests read the fields of steps and pass their own `pieces` and
 * `before`, as if a user ran one statement on its own. A test that reuses one surroundings object
 * also reuses its variables, so the order of its runs matters.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { piecesOf, ScriptReader } from "../reader/index.ts";
import { planRun, type AskedVariable, type ScriptSurroundings } from "./consoleRun.ts";

/**
 * The keys are whole paths, folder included. `sub/b.sql` calls `c.sql`, which exists only as
 * `sub/c.sql`, so the call works only if it is resolved against the calling script. `circle.sql`,
 * `batchCircle.sql` and `prod.sql` call themselves, so planning them must end by itself. `go.sql`
 * starts with GO, which ends the batch that its caller has begun.
 */
const files: Record<string, string> = {
    "a.sql": "SELECT 'a';\n",
    "part.sql": "WHERE x = 1",
    "circle.sql": "\\i circle.sql\n",
    "batchCircle.sql": "PRINT 2\n:r batchCircle.sql\n",
    "value.sql": "VALUES ('$(name)')",
    "sub/b.sql": "select 'b';\n@@c.sql\n",
    "sub/c.sql": "select '&x';\n",
    "batches.sql": "CREATE TABLE a (b int)\nGO\nINSERT a VALUES (1)",
    "go.sql": "GO\nINSERT a VALUES (1)",
    "declare.sql": ":setvar name Ann\nDECLARE @a int = 1",
    "quit.sql": "\\q\nselect 'never';",
    "off.sql": "set feedback off define off",
    "escape.sql": "set escape on",
    "r&d.sql": "select 'R&D' from dual;",
    "my scripts/d.sql": "select 'd &1';\n",
    "pause.sql": "pause\nselect 'b' from dual;",
    "ended.sql": ".exit 1",
    "prod.sql": "\\set schema prod\n\\i prod.sql",
};
/**
 * The apostrophe in `it's` shows how a value is inserted: psql's `:'name'` has to double it, while
 * Oracle's `&name` inserts it as it stands. A name that isn't here, such as `D`, stays unanswered.
 */
const answers: Record<string, string> = { x: "12", name: "it's" };

/**
 * Each call makes a new variables map and a new list of questions, so tests can't affect one
 * another. A copy made with `{ ...given }` still shares both, which some tests below rely on.
 */
function surroundings(): ScriptSurroundings & { asked: AskedVariable[] } {
    const asked: AskedVariable[] = [];
    return {
        asked,
        variables: new Map(),
        // Questions are recorded even if there is no answer. An unanswered name is left out of the
        // map, which differs from returning undefined instead of a map.
        async ask(variables) {
            asked.push(...variables);
            return new Map(variables.flatMap(({ name }) => (name in answers ? [[name, answers[name]!] as const] : [])));
        },
        async read(path, from) {
            // Replaces what follows the last slash of the calling script's path: from `sub/b.sql`,
            // `c.sql` becomes `sub/c.sql`. Without a calling script, the path is used as it is.
            const whole = from === undefined ? path : from.replace(/[^/]*$/, path);
            // The message of this error is expected to turn up as a step of the plan, as the case
            // with `gone.sql` shows, so a failed read must not reject the whole plan.
            if (!(whole in files)) {
                throw new Error(`There is no file ${whole}.`);
            }
            // The path goes back in its whole form because it serves as `from` for calls inside
            // this script. With just `b.sql`, its call of `c.sql` would lose the folder.
            return { text: files[whole]!, path: whole };
        },
    };
}

/** Returns the steps in a readable form. */
async function planned(engine: EngineId, text: string): Promise<string[]> {
    // `planRun` can return undefined, but only a question without any map in reply leads to that
    // here, and this `ask` always returns one. Hence the `!` below.
    const steps = await planRun({ text, engine }, surroundings());
    // A message hides all other fields, and a database hides the text, so an expected string can't
    // tell what else such a step holds. Otherwise marks follow the text: ` x3` for a batch that
    // runs three times, ` <- ` before the rows of a COPY, ` …` if the run goes on after an error,
    // and ` or back` if an error rolls back.
    return steps!.map(({ text, times, rows, database, goesOn, rollsBack, message }) =>
        message
            ? `${message.severity}: ${message.text}`
            : database
              ? `in ${database}${goesOn ? " …" : ""}`
              : `${text}${times === 1 ? "" : ` x${times}`}${rows === undefined ? "" : ` <- ${rows}`}${goesOn ? " …" : ""}${rollsBack ? " or back" : ""}`,
    );
}

// Each row holds an engine, a script and all steps expected from it. Where a step is an error, it
// is the last one: after `:connect other`, the DELETE must not appear, since it could reach the
// wrong server. A warning usually lets the run go on, but a pause ends it as well. Settings count
// from their place onwards, so after `:on error ignore` only the later `SELECT 2` is marked with `
// …`.
test.each<[EngineId, string, string[]]>([
    ["mssql", ":setvar t Invoice\nSELECT * FROM $(t)\nGO 3\n:on error ignore\nSELECT 2", ["SELECT * FROM Invoice x3", "SELECT 2 …"]],
    ["mssql", "SET XACT_ABORT ON\nGO\nSET XACT_ABORT OFF", ["SET XACT_ABORT ON or back", "SET XACT_ABORT OFF"]],
    ["mssql", ":on error ignore\nSET XACT_ABORT ON", ["SET XACT_ABORT ON …"]],
    ["mssql", "SELECT *\nFROM t\n:r part.sql\nGO", ["SELECT *\nFROM t\nWHERE x = 1"]],
    ["mssql", ":setvar name Ann\nINSERT t\n:r value.sql\nGO", ["INSERT t\nVALUES ('Ann')"]],
    ["mssql", "PRINT 1\n:r batches.sql\nGO 2", ["PRINT 1\nCREATE TABLE a (b int)", "INSERT a VALUES (1) x2"]],
    ["mssql", "PRINT 1\n:r go.sql\nGO\nPRINT 2", ["PRINT 1", "INSERT a VALUES (1)", "PRINT 2"]],
    ["mssql", ":r declare.sql\nSELECT @a, '$(name)'\nGO\nPRINT 2", ["DECLARE @a int = 1\nSELECT @a, 'Ann'", "PRINT 2"]],
    ["mssql", ':setvar d \'2027-01-02\'\n:setvar e "a ""b"""\nSELECT $(d), [$(e)]', ["SELECT '2027-01-02', [a \"b\"]"]],
    ["mssql", "DELETE t\n:reset\nPRINT 1\n:exit(SELECT 2)\nGO\nDELETE t", ["PRINT 1\nSELECT 2"]],
    [
        "mssql",
        "SELECT 1\nGO\n:connect other\nDELETE t",
        ["SELECT 1", 'error: ":connect" can\'t be run here, and the following statements may depend on it. The run stopped before it.'],
    ],
    [
        "oracle",
        "define t = dual\nset pagesize 0\nprompt Now &t\nselect '&x', 'R&D' from &t;\nexec p(&x); -- once\n/\nspool a.txt\nwhenever sqlerror continue\nselect 1 from dual;",
        [
            "info: Now dual",
            "select '12', 'R&D' from dual",
            "BEGIN p(12); END;",
            'warning: "/" would run the statement above again, and was skipped.',
            'warning: "spool" shows nothing here and was left out.',
            "select 1 from dual …",
        ],
    ],
    [
        "oracle",
        'whenever sqlerror exit failure rollback\nwhenever oserror continue\n@"my scripts/d" 5 6\nselect 1 from dual;',
        ["select 'd 5' or back", "select 1 from dual or back"],
    ],
    [
        "oracle",
        "spool a.sql\nselect 1 from dual;\nspool off\n@a\nselect 2 from dual;",
        [
            'warning: "spool" shows nothing here and was left out.',
            "select 1 from dual",
            'warning: "spool" shows nothing here and was left out.',
            'error: "spool" was left out, so "a.sql" is missing or has old contents. The run stopped before it.',
        ],
    ],
    [
        "oracle",
        "define x = 1\ndefine 1 = a\ncol a new_value x noprint\ncol 1 new_value 1\nselect &x, &1 from dual;",
        ["select 12, a from dual"],
    ],
    ["oracle", "pause Drop &x?\ndrop user u;", ["warning: Drop 12?\nThe script pauses here. To go on, select the rest and run it."]],
    [
        "pgsql",
        "select 1 \\g a.sql\n\\i a.sql",
        ["select 1", 'error: "\\g" was left out, so "a.sql" is missing or has old contents. The run stopped before it.'],
    ],
    [
        "mysql",
        "pager cat > a.sql\nselect 1;\nsource a.sql",
        ["select 1", 'error: "pager" was left out, so "a.sql" is missing or has old contents. The run stopped before it.'],
    ],
    [
        "pgsql",
        "copy (select 1) to 'a.sql';\n\\i a.sql",
        [
            "copy (select 1) to 'a.sql'",
            'error: Called scripts are read before the run begins, so "a.sql" is missing or has old contents. The run stopped before it.',
        ],
    ],
    // SPOOL writes the file a.lst.
    ["oracle", "spool a\n@a", ['warning: "spool" shows nothing here and was left out.', "SELECT 'a'"]],
    [
        "oracle",
        "@pause.sql\nselect 1 from dual;",
        ['warning: "pause.sql" pauses here. To go on, run the rest of that script, and then the rest of this one.'],
    ],
    ["oracle", "delete from t;\nexit success rollback", ["delete from t", "ROLLBACK"]],
    ["oracle", "set autocommit   off autotrace on\ndelete from t;\nexit commit", ["delete from t", "COMMIT"]],
    [
        "oracle",
        "set echo off auto on\ndelete from t;",
        ['error: "set echo off auto on" can\'t be run here, and the following statements may depend on it. The run stopped before it.'],
    ],
    ["oracle", "@sub/b.sql\nexit\nselect 3 from dual;", ["select 'b'", "select '12'"]],
    [
        "pgsql",
        "\\set id 7\nselect :id, :'name' from sales_:id;\ncopy t from stdin;\n1\n\\.\n\\echo done",
        ["select 7, 'it''s' from sales_7", "copy t from stdin <- 1\n", "info: done"],
    ],
    [
        "pgsql",
        "select 1 \\; select 2;\nselect 1 \\gexec\nselect 2;",
        [
            "select 1 ; select 2",
            'error: "\\gexec" can\'t be run here, and the following statements may depend on it. The run stopped before it.',
        ],
    ],
    [
        "pgsql",
        "\\c shop\n\\connect -reuse-previous=on \"dbname='my shop'\"\nselect 1;\n\\c -\n\\c shop anna",
        [
            "in shop",
            "in my shop",
            "select 1",
            'error: "\\c" can\'t be run here, and the following statements may depend on it. The run stopped before it.',
        ],
    ],
    ["oracle", "set echo off escape on\ninsert into t values ('R\\&D &name');", ["insert into t values ('R&D it's')"]],
    ["oracle", "@off\n@r&d.sql\nselect '&x' from dual;", ["select 'R&D' from dual", "select '&x' from dual"]],
    [
        "pgsql",
        "vacuum;\nselect 0;\n\\set AUTOCOMMIT 'off'\nvacuum;\ndelete from t;\ndelete from u;\nrollback;\nbegin;\nselect 1;\ncommit;\nselect 2;",
        [
            "vacuum",
            "select 0",
            "vacuum",
            "BEGIN",
            "delete from t",
            "delete from u",
            "rollback",
            "begin",
            "select 1",
            "commit",
            "BEGIN",
            "select 2",
        ],
    ],
    [
        "pgsql",
        "\\i quit.sql\n\\set a 'it''s\\t' \"B\" c\n\\set b :a ' d'\n\\echo :b\nselect :'b';\n\\set d `date`\nselect :'d';",
        [
            'info: it\'s\t"B"c d',
            "select 'it''s\t\"B\"c d'",
            'error: "\\set" can\'t be run here, and the following statements may depend on it. The run stopped before it.',
        ],
    ],
    ["pgsql", "\\i circle.sql", ['error: Scripts can call one another 20 levels deep, and "circle.sql" is beyond that limit.']],
    [
        "mssql",
        "PRINT 1\n:r batchCircle.sql",
        ['error: Scripts can call one another 20 levels deep, and "batchCircle.sql" is beyond that limit.'],
    ],
    // A file that is called in the middle of a statement runs before it.
    ["pgsql", "select 1,\n\\i a.sql\n2;", ["SELECT 'a'", "select 1,\n\n2"]],
    ["pgsql", "\\i gone.sql\nselect 1;", ["error: There is no file gone.sql."]],
    [
        "pgsql",
        "\\d film\n\\dt+\nselect 1;\n\\i 'my scripts/d.sql'",
        [
            'warning: "\\d" shows nothing here and was left out.',
            'warning: "\\dt+" shows nothing here and was left out.',
            "select 1",
            "select 'd &1'",
        ],
    ],
    ["mssql", ':r "my scripts/d.sql"', ["select 'd &1';"]],
    ["mysql", "source my scripts/d.sql", ["select 'd &1'"]],
    [
        "mysql",
        "delimiter //\nselect 1//\nsource a.sql\n\\u shop\nselect 2\\G\n\\q\nselect 3",
        ["select 1", "SELECT 'a'", "use shop", "select 2"],
    ],
    // MariaDB's dumps begin like this.
    ["mysql", "/*M!999999\\- enable the sandbox mode */\nselect 1;", ["/*M!999999 enable the sandbox mode */\nselect 1"]],
    ["sqlite", ".bail 0\nselect 1;\n.bail on\nselect 2;", ["select 1 …", "select 2 or back"]],
    ["sqlite", "select 1;\n.read ended.sql\nselect 2;", ["select 1"]],
    [
        "pgsql",
        "\\unset ON_ERROR_STOP\n\\set db shop\n\\c test_:db\ndelete from t;\n\\g",
        ["in test_shop", "delete from t …", 'warning: "\\g" would run the statement above again, and was skipped.'],
    ],
    ["pgsql", "\\set größe 1\n\\set t a:größe:b\nselect :'t';", ["select 'a1:b'"]],
    ["sqlite", ".mode box\n.bail off\n.read a.sql\nselect 1;", ["SELECT 'a' …", "select 1 …"]],
])("%s: %j", async (engine, text, expected) => {
    // Compares the whole list in order, so a surplus step fails as surely as a missing one. Line
    // breaks count, too.
    expect(await planned(engine, text)).toEqual(expected);
});

test("a variable is asked for once, and not at all if the script or an earlier run has defined it", async () => {
    const text = "define t = dual\nselect &x, '&x', '&name', 'R&D' from &t;\nselect &&x from &t;";
    const given = surroundings();
    const reader = new ScriptReader(text, "oracle");
    // Leaves out the DEFINE. It reaches the plan only through `before`, which is why `&t` becomes
    // `dual` without a question.
    const [, ...statements] = reader.pieces;
    const steps = await planRun({ text, engine: "oracle", pieces: statements, before: reader.commandsBefore(statements[0]!.start) }, given);
    // There are three questions for five uses. `x` also stands outside quotes, so its value can't
    // be treated as mere text, whereas `name` and `D` occur only within quotes.
    expect(given.asked).toEqual([
        { name: "x", mayBeText: false },
        { name: "name", mayBeText: true },
        { name: "D", mayBeText: true },
    ]);
    // `D` got no answer, so `R&D` stays as written instead of losing its end.
    expect(steps!.map((step) => step.text)).toEqual(["select 12, '12', 'it's', 'R&D' from dual", "select 12 from dual"]);

    // `&&` keeps its value.
    given.asked.length = 0;
    // Nothing is passed as `before`, so both `x` and `t` must come from the variables that the
    // first run left in `given`. New surroundings would bring back the question for `x`.
    await planRun({ text, engine: "oracle", pieces: statements.slice(1) }, given);
    expect(given.asked).toEqual([]);
    // The first use still finds the value of the earlier run. Each UNDEFINE removes it, so the
    // second and the third use ask again, which makes two questions for three uses.
    await planRun({ text: "select &x from t;\nundefine x\nselect &x from t;\nundefine x\nselect &x from t;", engine: "oracle" }, given);
    expect(given.asked.map(({ name }) => name)).toEqual(["x", "x"]);
    // `y` has no value yet, so the plan depends on the question. A reply of undefined gives up the
    // whole plan rather than sending `&y` unreplaced.
    expect(await planRun({ text: "select &y from t;", engine: "oracle" }, { ...given, ask: async () => undefined })).toBeUndefined();
});

test("after WHENEVER SQLERROR EXIT ROLLBACK, a statement that runs on its own doesn't roll back the ones before it", async () => {
    const text = "whenever sqlerror exit rollback\ndelete from t;";
    const reader = new ScriptReader(text, "oracle");
    // `slice(1)` drops the WHENEVER from what is run, while `before` still makes it known. The
    // plan thus knows the rule and must nevertheless not apply its rollback.
    const alone = { text, engine: "oracle" as const, pieces: reader.pieces.slice(1), before: reader.commandsBefore(text.length) };
    const [one, whole] = [await planRun(alone, surroundings()), await planRun({ text, engine: "oracle" }, surroundings())];
    // Each plan has a single step, since WHENEVER itself sends nothing. The same DELETE rolls back
    // only as part of the whole script.
    expect([one, whole].map((steps) => steps!.map(({ rollsBack }) => rollsBack))).toEqual([[false], [true]]);
});

// Each row holds an engine, a script, the names that must be asked for and the text that is sent.
// If a called script can be read, its value counts, so `prod` replaces `dev`. If the new value
// depends on a condition, a query result or an ACCEPT, the old `0` must not be used and a question
// takes its place. In `@&name`, even the called script is unknown, but only `x` is asked for, as
// the statement itself doesn't need `name`.
test.each<[EngineId, string, string[], string]>([
    ["pgsql", "\\set schema dev\n\\i prod.sql\ndelete from :schema.t;", [], "delete from prod.t"],
    ["pgsql", "\\set x 0\n\\if :{?y}\n\\set x 1\n\\endif\ndelete from t where a > :x;", ["x"], "delete from t where a > 12"],
    ["pgsql", "\\set x 0\n\\set t u\nselect 1 as x from :t \\gset\ndelete from :t where a > :x;", ["x"], "delete from u where a > 12"],
    ["oracle", "@&name\ndelete from t where a > &x;", ["x"], "delete from t where a > 12"],
    ["oracle", "@escape\ndelete from t where a = 'R\\&D' and b = &x;", ["x"], "delete from t where a = 'R&D' and b = 12"],
    ["oracle", "define x = 0\naccept x\ndelete from t where a > &x;", ["x"], "delete from t where a > 12"],
])("%s: a statement that runs on its own never uses a value that was replaced before it: %j", async (engine, text, asked, sent) => {
    const reader = new ScriptReader(text, engine);
    const last = reader.pieces.at(-1)!;
    const given = surroundings();
    // Only the last piece is planned. The commands above it serve as context and must not add
    // steps of their own, so one text is expected.
    const steps = await planRun({ text, engine, pieces: [last], before: reader.commandsBefore(last.start) }, given);
    expect([given.asked.map(({ name }) => name), steps!.map((step) => step.text)]).toEqual([asked, [sent]]);
});

test("a password that ACCEPT hides is hidden in the question, too", async () => {
    const given = surroundings();
    await planRun({ text: "accept x hide prompt 'Password'\naccept name prompt 'hide'", engine: "oracle" }, given);
    // A question may lack `isSecret`, which counts as false. In the second command, `hide` is only
    // the text of the prompt and must not be read as the option.
    expect(given.asked.map(({ name, isSecret }) => [name, isSecret ?? false])).toEqual([
        ["x", true],
        ["name", false],
    ]);
});

test("a variable that a script asks for twice has two answers", async () => {
    const asked: AskedVariable[] = [];
    // Answers with the prompt in lower case, so that each value reveals which ACCEPT it came from.
    // This needs a prompt in every question.
    const ask = async (variables: AskedVariable[]): Promise<ReadonlyMap<string, string>> => {
        asked.push(...variables);
        return new Map(variables.map(({ name, prompt }) => [name, prompt!.toLowerCase()]));
    };
    const text = "accept x prompt 'ONE'\nselect '&x' from dual;\naccept x prompt 'TWO' hide\ndelete from t where a = '&x';";
    const given = { ...surroundings(), ask };
    const steps = await planRun({ text, engine: "oracle" }, given);
    expect(steps!.map((step) => step.text)).toEqual(["select 'one' from dual", "delete from t where a = 'two'"]);

    // When a statement runs alone, its variable is asked for with the prompt of the command above it.
    const reader = new ScriptReader(text, "oracle");
    const last = reader.pieces.at(-1)!;
    const alone = { text, engine: "oracle" as const, pieces: [last], before: reader.commandsBefore(last.start) };
    // The new map matters: the run above shares the one in `given`, and a value for `x` left there
    // could make the question unnecessary.
    await planRun(alone, { ...given, variables: new Map() });
    // The list also holds the questions of the first run, so only its last entry belongs to this
    // one. The nearest ACCEPT counts, with its prompt `TWO` and its HIDE.
    expect(asked.at(-1)).toEqual({ name: "x", mayBeText: false, prompt: "TWO", isSecret: true });
});

test("a statement after AUTOCOMMIT off runs in a transaction, even on its own", async () => {
    const text = "\\set AUTOCOMMIT off\ndelete from t;";
    const reader = new ScriptReader(text, "pgsql");
    const alone = { text, engine: "pgsql" as const, pieces: reader.pieces.slice(1), before: reader.commandsBefore(text.length) };
    const sent = async (isInTransaction: boolean): Promise<string[]> =>
        (await planRun(alone, { ...surroundings(), isInTransaction }))!.map((step) => step.text);
    // BEGIN is added only if no transaction is open. Otherwise the DELETE joins the open one.
    expect([await sent(false), await sent(true)]).toEqual([["BEGIN", "delete from t"], ["delete from t"]]);
});

test("an error's place refers to the original script", async () => {
    // Every replacement shifts the text behind it. `&t` grows from 2 to 13 characters and each
    // `\&` loses its backslash, so `oops` moves by 11 - 2 = 9 within its statement. EXEC becomes a
    // block, whose `BEGIN ` is one character longer than `exec `.
    const text = "define t = a_longer_name\nset escape on\nselect '\\&x', '\\&y' from &t where oops = 1;\nexec q(oops);";
    const steps = await planRun({ text, engine: "oracle", pieces: piecesOf(text, "oracle") }, surroundings());
    for (const { text: sent, offsetOf } of steps!) {
        expect(text.slice(offsetOf(sent.indexOf("oops"))).startsWith("oops")).toBe(true);
    }

    // Each file is split into batches for its own command.
    const calls = ":r batches.sql\n:r go.sql\nSELECT oops";
    const called = await planRun({ text: calls, engine: "mssql" }, surroundings());
    // The GO inside `batches.sql` yields two batches, and both point to the command that called
    // the file. The GO at the start of `go.sql` ends the second one. Its INSERT then shares a
    // batch with `SELECT oops`, so the last span covers the command and the text after it.
    expect(called!.map(({ span }) => calls.slice(span.start, span.end))).toEqual([
        ":r batches.sql",
        ":r batches.sql",
        ":r go.sql\nSELECT oops",
    ]);
    const { text: last, offsetOf } = called!.at(-1)!;
    // This batch begins with text from `go.sql`, so a position in it isn't one in the calling
    // script until `offsetOf` translates it.
    expect(offsetOf(last.indexOf("oops"))).toBe(calls.indexOf("oops"));
});

test("SHOW ERRORS lists the errors of the program that it names", async () => {
    const [errors, ...others] = await planned("oracle", 'show errors package  body hr."Pay"\nshow errors\n');
    // The unquoted `hr` is looked up in upper case, while the quoted `Pay` keeps its case. The two
    // spaces in `package  body` must shrink to one to match the type's name.
    expect(errors).toMatch(/type = 'PACKAGE BODY' AND name = 'Pay'\s+AND owner = NVL\('HR',/);
    // The second SHOW ERRORS names no program and has no statement before it, so it adds no step.
    expect(others).toEqual([]);
});
