import { expect, test } from "vitest";
import type { EngineId } from "../engines.ts";
import { piecesOf, ScriptReader } from "../reader/index.ts";
import { planRun, type AskedVariable, type ScriptSurroundings } from "./consoleRun.ts";

const files: Record<string, string> = {
    "a.sql": "SELECT 'a';\n",
    "part.sql": "WHERE x = 1",
    "circle.sql": "\\i circle.sql\n",
    "batchCircle.sql": "PRINT 2\n:r batchCircle.sql\n",
    "value.sql": "VALUES ('$(name)')",
    "sub/b.sql": "select 'b';\n@@c.sql\n",
    "sub/c.sql": "select '&x';\n",
    "batches.sql": "CREATE TABLE a (b int)\nGO\nINSERT a VALUES (1)",
    "off.sql": "set define off",
    "r&d.sql": "select 'R&D' from dual;",
    "my scripts/d.sql": "select 'd &1';\n",
};
const answers: Record<string, string> = { x: "12", name: "it's" };

function surroundings(): ScriptSurroundings & { asked: AskedVariable[] } {
    const asked: AskedVariable[] = [];
    return {
        asked,
        variables: new Map(),
        async ask(variables) {
            asked.push(...variables);
            return new Map(variables.flatMap(({ name }) => (name in answers ? [[name, answers[name]!] as const] : [])));
        },
        async read(path, from) {
            const whole = from === undefined ? path : from.replace(/[^/]*$/, path);
            if (!(whole in files)) {
                throw new Error(`There is no file ${whole}.`);
            }
            return { text: files[whole]!, path: whole };
        },
    };
}

/** Steps as people would write them down. */
async function planned(engine: EngineId, text: string): Promise<string[]> {
    const steps = await planRun({ text, engine }, surroundings());
    return steps!.map(({ text, times, rows, database, goesOn, message }) =>
        message
            ? `${message.severity}: ${message.text}`
            : database
              ? `in ${database}`
              : `${text}${times === 1 ? "" : ` x${times}`}${rows === undefined ? "" : ` <- ${rows}`}${goesOn ? " …" : ""}`,
    );
}

test.each<[EngineId, string, string[]]>([
    ["mssql", ":setvar t Invoice\nSELECT * FROM $(t)\nGO 3\n:on error exit\nSELECT 2", ["SELECT * FROM Invoice x3 …", "SELECT 2"]],
    ["mssql", "SELECT *\nFROM t\n:r part.sql\nGO", ["SELECT *\nFROM t\nWHERE x = 1 …"]],
    ["mssql", ":setvar name Ann\nINSERT t\n:r value.sql\nGO", ["INSERT t\nVALUES ('Ann') …"]],
    ["mssql", "PRINT 1\n:r batches.sql\nGO 2", ["PRINT 1\nCREATE TABLE a (b int) …", "INSERT a VALUES (1) x2 …"]],
    [
        "mssql",
        "SELECT 1\nGO\n:connect other\nDELETE t",
        ["SELECT 1 …", 'error: ":connect" can\'t be done here, and what follows may rely on it. The run ended in front of it.'],
    ],
    [
        "oracle",
        "define t = dual\nset pagesize 0\nprompt Now &t\nselect '&x', 'R&D' from &t;\nexec p(&x);\n/\nspool a.txt\nwhenever sqlerror continue\nselect 1 from dual;",
        [
            "info: Now dual",
            "select '12', 'R&D' from dual",
            "BEGIN p(12); END;",
            'warning: "/" would run the statement above once more, and was left out.',
            'warning: "spool" shows nothing here and was left out.',
            "select 1 from dual …",
        ],
    ],
    [
        "oracle",
        'whenever sqlerror exit failure\nwhenever oserror continue\n@"my scripts/d" 5 6\nselect 1 from dual;',
        ["select 'd 5'", "select 1 from dual"],
    ],
    ["oracle", "@sub/b.sql\nexit\nselect 3 from dual;", ["select 'b'", "select '12'"]],
    [
        "pgsql",
        "\\set id 7\nselect :id, :'name';\ncopy t from stdin;\n1\n\\.\n\\echo done",
        ["select 7, 'it''s'", "copy t from stdin <- 1\n", "info: done"],
    ],
    [
        "pgsql",
        "select 1 \\gexec\nselect 2;",
        ['error: "\\gexec" can\'t be done here, and what follows may rely on it. The run ended in front of it.'],
    ],
    [
        "pgsql",
        "\\c shop\n\\connect -reuse-previous=on \"dbname='my shop'\"\nselect 1;\n\\c -\n\\c shop anna",
        [
            "in shop",
            "in my shop",
            "select 1",
            'error: "\\c" can\'t be done here, and what follows may rely on it. The run ended in front of it.',
        ],
    ],
    ["oracle", "@off\n@r&d.sql\nselect '&x' from dual;", ["select 'R&D' from dual", "select '&x' from dual"]],
    [
        "pgsql",
        "\\set AUTOCOMMIT off\ndelete from t;",
        ["error: Here each statement is committed at once, unless BEGIN stands in front of it. The run ended in front of this command."],
    ],
    ["pgsql", "\\i circle.sql", ['error: Scripts that call one another may do so 20 deep; "circle.sql" is beyond.']],
    ["mssql", "PRINT 1\n:r batchCircle.sql", ['error: Scripts that call one another may do so 20 deep; "batchCircle.sql" is beyond.']],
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
    ["mssql", ':r "my scripts/d.sql"', ["select 'd &1'; …"]],
    ["mysql", "source my scripts/d.sql", ["select 'd &1'"]],
    ["mysql", "delimiter //\nselect 1//\nsource a.sql\n\\u shop\nselect 2\\G", ["select 1", "SELECT 'a'", "use shop", "select 2"]],
    ["sqlite", ".mode box\n.bail off\n.read a.sql\nselect 1;", ["SELECT 'a' …", "select 1 …"]],
])("%s: %j", async (engine, text, expected) => {
    expect(await planned(engine, text)).toEqual(expected);
});

test("variables are asked for once, and one that is defined further up or in a run before isn't", async () => {
    const text = "define t = dual\nselect &x, '&x', '&name', 'R&D' from &t;\nselect &&x from &t;";
    const given = surroundings();
    const reader = new ScriptReader(text, "oracle");
    const [, ...statements] = reader.pieces;
    const steps = await planRun({ text, engine: "oracle", pieces: statements, before: reader.commandsBefore(statements[0]!.start) }, given);
    expect(given.asked).toEqual([
        { name: "x", mayBeText: false },
        { name: "name", mayBeText: true },
        { name: "D", mayBeText: true },
    ]);
    expect(steps!.map((step) => step.text)).toEqual(["select 12, '12', 'it's', 'R&D' from dual", "select 12 from dual"]);

    // `&&` keeps its value.
    given.asked.length = 0;
    await planRun({ text, engine: "oracle", pieces: statements.slice(1) }, given);
    expect(given.asked).toEqual([]);
    expect(await planRun({ text: "select &y from t;", engine: "oracle" }, { ...given, ask: async () => undefined })).toBeUndefined();
});

test("a password that ACCEPT hides is asked for as one", async () => {
    const given = surroundings();
    await planRun({ text: "accept x hide prompt 'Password'\naccept name prompt 'hide'", engine: "oracle" }, given);
    expect(given.asked.map(({ name, isSecret }) => [name, isSecret ?? false])).toEqual([
        ["x", true],
        ["name", false],
    ]);
});

test("an error's place leads back into the script", async () => {
    const text = "define t = a_longer_name\nselect 1 from &t where oops = 1;\nexec q(oops);";
    const steps = await planRun({ text, engine: "oracle", pieces: piecesOf(text, "oracle") }, surroundings());
    for (const { text: sent, offsetOf } of steps!) {
        expect(text.slice(offsetOf(sent.indexOf("oops"))).startsWith("oops")).toBe(true);
    }
});
