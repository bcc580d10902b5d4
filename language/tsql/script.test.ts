/*
 * Tests what a T-SQL script reports: the declarations visible at a cursor, the details of table
 * variables and cursors, and the positions of errors. Most cases are texts with a ‸ in them, which
 * marks the offset to ask about. The last test applies random edits and compares a script built
 * from its predecessor with one built from the text alone, since reused results must not differ
 * from fresh ones.
 */
import { describe, expect, test } from "vitest";
import type { ScriptError } from "../../grammars/common/parse.ts";
import { atCursor, randomNumbers } from "../testSupport.ts";
import type { CursorDeclRecord, ScopedDeclarations } from "./declarations/records.ts";
import { TSqlScript } from "./script.ts";

/**
 * The offset refers to the text that atCursor returns, so the script never contains the mark.
 */
function visible(marked: string): ScopedDeclarations {
    const { text, offset } = atCursor(marked);
    return new TSqlScript(text).declarationsAt(offset);
}

/**
 * Variables come first with their types, then cursors, then table variables, whatever their order
 * in the script. The expected lists below rely on this.
 */
const names = ({ variables, cursors, tableVariables }: ScopedDeclarations): string[] => [
    ...variables.map(({ name, typeText }) => `${name} ${typeText}`),
    ...[...cursors, ...tableVariables].map(({ name }) => name),
];

/**
 * The check is a generator, and its errors are in the value it returns at the end. A for...of loop
 * would drop that value, so the steps are taken by hand.
 */
function errorsOf(script: TSqlScript): ScriptError[] {
    const reading = script.check();
    for (;;) {
        const { done, value } = reading.next();
        if (done) {
            return value.errors;
        }
    }
}

describe("in scope", () => {
    test.each([
        ["nothing before the end of the declaration", "DECLARE @a INT = ‸1", []],
        ["from its end on", "DECLARE @a AS int‸", ["@a int"]],
        ["all variables of a statement", "DECLARE @a INT, @b VARCHAR(10) = 'x'; SELECT @‸", ["@a INT", "@b VARCHAR(10)"]],
        ["types by name and XML types", "DECLARE @t dbo . T DECLARE @x XML(CONTENT a.b) ‸", ["@t dbo . T", "@x XML(CONTENT a.b)"]],
        ["the later one of two that differ in case", "DECLARE @X INT; DECLARE @y INT; DECLARE @x BIT; ‸", ["@y INT", "@x BIT"]],
        ["what a block declares, behind it too", "IF 1 = 1 BEGIN DECLARE @a INT; END; SELECT @‸", ["@a INT"]],
        ["nothing of the batch before", "DECLARE @a INT\nGO\nSELECT @‸", []],
        ["nothing of the batch before, where GO reads as an alias", "DECLARE @a INT SELECT 1\nGO\nDECLARE @b INT SELECT @‸", ["@b INT"]],
        ["up to the separator", "DECLARE @a INT\n  ‸GO", ["@a INT"]],
        ["nothing inside it", "DECLARE @a INT\nG‸O", []],
        ["over a GO in a string", "DECLARE @a INT; PRINT '\nGO\n' + @‸", ["@a INT"]],
        ["behind an emoji", "PRINT '🐘🐘🐘'; DECLARE @a INT‸", ["@a INT"]],
        ["not yet, behind an emoji", "PRINT '🐘🐘🐘'; DECLARE @a IN‸T", []],
        [
            "to the end of a procedure that is still being written",
            "CREATE PROCEDURE p @x INT AS BEGIN DECLARE @a INT; SELECT * FROM t WHERE x = @ ‸",
            ["@a INT"],
        ],
        [
            "nothing of the function before",
            "CREATE FUNCTION f() RETURNS INT AS BEGIN DECLARE @a INT; RETURN 1 END; DECLARE @b INT; ‸",
            ["@b INT"],
        ],
        ["nothing of the trigger before", "CREATE TRIGGER x ON t FOR INSERT AS DECLARE @a INT;\nCREATE PROCEDURE p AS SELECT @‸", []],
        ["the table of a function, in all of it", "‸CREATE FUNCTION f() RETURNS @r TABLE (a INT) AS BEGIN RETURN END", ["@r"]],
        ["the table of a function, in nothing else", "CREATE FUNCTION f() RETURNS @r TABLE (a INT) AS BEGIN RETURN END; ‸", []],
        [
            "the table of a function that is still being written",
            "CREATE FUNCTION f() RETURNS @r TABLE (a INT) AS BEGIN INSERT INTO ‸",
            ["@r"],
        ],
        [
            "cursors, also those that a variable is set to",
            "DECLARE c CURSOR FOR SELECT 1; DECLARE @c CURSOR; SET @c = CURSOR FOR SELECT 2; OPEN ‸",
            ["c", "@c"],
        ],
        [
            "what can be made out between mistakes",
            "SELEC a FRM b; DECLARE @a INT; SELECT ( FROM; DECLARE @b INT; ) @‸",
            ["@a INT", "@b INT"],
        ],
        ["nothing in a text too deep to be parsed", `${"BEGIN ".repeat(20_000)}DECLARE @a INT; ‸`, []],
    ])("%s", (_, marked, expected) => {
        expect(names(visible(marked))).toEqual(expected);
    });
});

test("a table variable has its columns and constraints", () => {
    // The ‸ is at the very end, so offsets into this marked text equal those into the text without
    // it, and the slices below can use it directly. The batch starts after a GO, so the ranges are
    // right only if they were moved by the start of the batch.
    const script = `PRINT 1
GO
DECLARE @t TABLE (id INT PRIMARY  KEY, [a b] DECIMAL(9, 2) NOT NULL CONSTRAINT no_unique CHECK ([a b] > 0), twice AS id * 2, UNIQUE (id, v), INDEX ix (v))‸`;
    const {
        tableVariables: [table],
        variables,
    } = visible(script);
    expect(variables).toEqual([]);
    // toEqual ignores properties that are undefined, so the computed column `twice` passes whether
    // its typeText is missing or undefined.
    expect(table!.columns).toEqual([{ name: "id", typeText: "INT" }, { name: "[a b]", typeText: "DECIMAL(9, 2)" }, { name: "twice" }]);
    // The expected order isn't that of the script: UNIQUE, which is written after the columns,
    // comes before the PRIMARY KEY of the first one. The two spaces in "PRIMARY  KEY" show that
    // the range covers the text as written.
    expect(table!.constraints!.map(({ kind, range }) => [kind, script.slice(range.startOffset, range.endOffset)])).toEqual([
        ["unique", "UNIQUE (id, v)"],
        ["pk", "PRIMARY  KEY"],
        ["check", "CONSTRAINT no_unique CHECK ([a b] > 0)"],
        ["index", "INDEX ix (v)"],
    ]);
    // toEqual couldn't tell a missing property from an undefined one, so this asks for the
    // property itself.
    expect(visible("DECLARE @t TABLE (id INT)‸").tableVariables[0]).not.toHaveProperty("constraints");
});

// Option words are expected in lower case. Of STATIC and KEYSET, which both set the type, the
// later one wins, and a SCROLL before the word CURSOR leaves the options empty.
test.each<[string, CursorDeclRecord["options"]]>([
    ["DECLARE c CURSOR local FAST_FORWARD TYPE_WARNING FOR SELECT 1‸", { scope: "local", type: "fast_forward" }],
    ["DECLARE c CURSOR SCROLL STATIC KEYSET OPTIMISTIC FOR SELECT 1‸", { scroll: "scroll", type: "keyset", access: "optimistic" }],
    ["DECLARE c SCROLL CURSOR FOR SELECT 1‸", {}],
])("%s", (marked, options) => {
    const [cursor] = visible(marked).cursors;
    expect(cursor!.options).toEqual(options);
    // The mark stands at the end of the script, so slicing the marked text gives the same result
    // as slicing the script.
    expect(marked.slice(cursor!.forSelectRange.startOffset, cursor!.forSelectRange.endOffset)).toBe("SELECT 1");
});

test("errors have their position in the complete script", () => {
    const text = "SELECT 1;\nGO\nPRINT '🐘' )\nGO 2\r\n\r\n  DROP 'x';\nPRINT 'y";
    const found = errorsOf(new TSqlScript(text)).map(({ start, end, line, column }) => [text.slice(start, end), line, column]);
    expect(found).toEqual([
        [")", 3, 11],
        ["'x'", 6, 7],
        ["'", 7, 6],
    ]);
});

test("an edited script gives the same results as a new one", () => {
    const pieces = [
        "\nGO\n",
        "\r\nGO 3\r\n",
        "\n",
        "DECLARE @a INT;\n",
        "DECLARE @b VARCHAR(10) = 'x', @c BIT;",
        "DECLARE @t TABLE (id INT PRIMARY KEY);",
        "DECLARE c CURSOR LOCAL FOR SELECT 1;",
        "CREATE PROCEDURE p AS ",
        "BEGIN ",
        "END ",
        "SELECT @a FROM t;",
        "SELECT ",
        "'",
        "🐘",
        "/*",
        "*/",
        "(",
    ];
    const random = randomNumbers(3);
    const parts: string[] = [];
    let script = new TSqlScript("");
    let declarations = 0;
    for (let edit = 0; edit < 400; edit++) {
        // Each edit inserts one piece. Above 30 pieces it also removes up to four, so a list of 31
        // usually shrinks to 28, which keeps the text short enough for 400 rounds.
        parts.splice(random(parts.length + 1), parts.length > 30 ? 4 : random(2), pieces[random(pieces.length)]!);
        const text = parts.join("");
        // Each script is built from the one before, so a wrongly kept result can surface many
        // edits later, while `fresh` has no predecessor to take anything from.
        script = new TSqlScript(text, script);
        const fresh = new TSqlScript(text);
        const offset = random(text.length + 1);
        const found = script.declarationsAt(offset);
        expect(found).toEqual(fresh.declarationsAt(offset));
        // Errors are compared in every fourth round, so 100 times in all.
        if (edit % 4 === 0) {
            expect(errorsOf(script)).toEqual(errorsOf(fresh));
        }
        for (const { name, declRange, visibleAt } of [...found.variables, ...found.cursors, ...found.tableVariables]) {
            expect(text.slice(declRange.startOffset, declRange.endOffset)).toContain(name);
            // Both ends of the visible range count as inside, as in the rows above where the
            // cursor is directly behind a declaration.
            expect(visibleAt.startOffset <= offset && offset <= visibleAt.endOffset).toBe(true);
            declarations++;
        }
    }
    // Guards against a run in which the loop above has hardly anything to check and passes for
    // that reason.
    expect(declarations).toBeGreaterThan(100);
});
