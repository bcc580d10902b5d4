import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ScriptError } from "../grammars/common/parse.ts";
import { CheckedScript } from "./checks/checkedScript.ts";
import { scriptMakers, type Script } from "./scripts.ts";
import { randomNumbers } from "./testSupport.ts";

function errorsOf(script: Script): ScriptError[] {
    const reading = script.errors();
    for (;;) {
        const { done, value } = reading.next();
        if (done) {
            return value;
        }
    }
}

test.each(["tsql", "plsql", "plpgsql", "mysql"] as const)("everyday scripts have no errors in %s", async (dialect) => {
    const makeScript = await scriptMakers[dialect]();
    const folder = join(import.meta.dirname, "../grammars", dialect, "scripts");
    for (const file of readdirSync(folder)) {
        expect(errorsOf(makeScript(readFileSync(join(folder, file), "utf8"))), file).toEqual([]);
    }
});

/** Each text that is marked, in the order of the script, and what the mark says. */
test.each<[keyof typeof scriptMakers, string, [string, string?][]]>([
    ["mysql", "SELECT 1;\nSELECT 2 -- the last\n", []],
    ["mysql", "SELECT 1;\nSELECT (", [[""]]],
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
    ["mysql", "-----\nSELECT 1\\G\nsource a.sql\nwarnings\nuse shop\nSELECT (\\G", [["", "Unexpected end of the script"]]],
    ["mysql", "SELECT 1;\nSELECT 'a;\nDELETE FROM FROM;", [["'", "This ' is never closed."]]],
    [
        "plsql",
        "set define on\nselect '&x', &y.z from &owner..t\n/\nbegin p; end;\n/\nexec p(10);\nDEFINE x = 1\nspool a.txt\n@b.sql\ninsert into t values (1 -\n, 2);\nselect from dual\n/",
        [["from"]],
    ],
    ["plsql", "begin\n  select 1 /* into x;\nend;\n/\nselect );", [["/*", "This /* is never closed."]]],
    [
        "plpgsql",
        "\\set x 'a'\ncopy t from stdin;\n1\tselect (\n\\.\nselect :x, :'y', :\"z\" from t \\gset\nselect 1\n\\echo (\n, 2;\nselect );",
        [[")"]],
    ],
    ["tsql", ":setvar db Shop\nUSE [$(db)];\n:r a.sql\nSELECT $(x)\nGO 5\nSELECT );", [[")"]]],
])("in %s %j has just these marks", async (dialect, text, expected) => {
    const found = errorsOf((await scriptMakers[dialect]())(text));
    expect(found.map(({ start, end }) => text.slice(start, end))).toEqual(expected.map(([culprit]) => culprit));
    expected.forEach(([, message], index) => expect(found[index]!.message).toContain(message ?? ""));
});

test("a statement is read once, wherever it moves, and errors stay where they are", async () => {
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
        statements.splice(random(statements.length + 1), random(2), parts[random(change % 30 < 20 ? 3 : parts.length)]!);
        const text = statements.join("");
        script = makeScript(text, script);
        const found = errorsOf(script);
        expect(found, text).toEqual(errorsOf(makeScript(text)));
        errors += found.length;
    }
    expect(errors).toBeGreaterThan(100);
});

test("a change costs the statement that it is in", () => {
    const read: string[] = [];
    const makeScript = (text: string, before?: CheckedScript): CheckedScript =>
        new CheckedScript(text, "pgsql", (statement) => ({ errors: [], length: read.push(statement) }), before);
    const statements = Array.from(
        { length: 300 },
        (_, number) => `SELECT ${number};
`,
    );
    const before = makeScript(statements.join(""));
    errorsOf(before);
    expect(read).toHaveLength(300);
    statements.splice(50, 1, "-- moved\n", "SELECT 1 +\n 1;\n");
    errorsOf(makeScript(statements.join(""), before));
    expect(read.slice(300)).toEqual(["SELECT 1 +\n 1"]);
});
