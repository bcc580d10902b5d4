/*
 * Parses short scripts with the compiled grammars and checks what the editor derives from the
 * trees: the line ranges that fold and the tokens that get colours. The last test edits random
 * scripts step by step, because a tree that is updated in place has to end up the same as one
 * parsed from scratch. All tests share one parser per dialect, which has to be loaded before the
 * first tree is made.
 */
import { Language, Parser, type Node } from "web-tree-sitter";
import { beforeAll, expect, test } from "vitest";
import { randomNumbers } from "../testSupport.ts";
import { tokenKinds } from "../tokens.ts";
import { foldsOf } from "./folds.ts";
import { grammarLocators, type Dialect } from "./grammars/index.ts";
import { ScriptTree } from "./scriptTree.ts";
import { tokensOf } from "./tokensOf.ts";

const dialects = Object.keys(grammarLocators) as Dialect[];
const parsers = new Map<Dialect, Parser>();

beforeAll(async () => {
    // The library's own WebAssembly module has to be ready before a language can be loaded.
    await Parser.init();
    for (const dialect of dialects) {
        const { default: grammar } = await grammarLocators[dialect]();
        parsers.set(dialect, new Parser().setLanguage(await Language.load(new URL(grammar))));
    }
});

function treeOf(dialect: Dialect, text: string): ScriptTree {
    const tree = new ScriptTree(parsers.get(dialect)!);
    tree.update(text);
    return tree;
}

/** Lines from 1. */
const folds = (dialect: Dialect, text: string): string =>
    foldsOf(treeOf(dialect, text))
        .map(({ start, end }) => `${start + 1}-${end + 1}`)
        .join(" ");

/** The tokens of one kind in a text. */
function tokens(dialect: Dialect, text: string, kind: (typeof tokenKinds)[number]): string[] {
    const lines = text.split("\n");
    const values = [...tokensOf(treeOf(dialect, text), 0, lines.length)];
    // Each token takes four numbers: row, column, length and the index of its kind. A token over
    // several lines comes back in one piece per line, so the MySQL string with a line break below
    // gives `'` and `🐘'`.
    return lines.flatMap((line, row) =>
        values.flatMap((value, at) =>
            at % 4 === 0 && value === row && tokenKinds[values[at + 3]!] === kind
                ? [line.slice(values[at + 1], values[at + 1]! + values[at + 2]!)]
                : [],
        ),
    );
}

const procedure = `CREATE PROCEDURE p AS
BEGIN
  INSERT INTO t (a)
  SELECT a
  FROM s
  UPDATE t
  SET a = CASE
    WHEN a = 1 THEN 2
    ELSE 3
  END
END
GO
SELECT 1
UNION ALL
SELECT 2`;

const packageBody = `CREATE PACKAGE BODY p IS
  FUNCTION f RETURN INT IS
  BEGIN
    FOR i IN 1..2 LOOP
      IF i = 1 THEN
        NULL;
      END IF;
    END LOOP;
  END f;
END p;
/
SELECT 1
FROM dual;`;

test.each<[string, Dialect, string, string]>([
    ["statements without semicolons", "mssql", procedure, "1-11 2-10 3-5 6-10 7-9 13-15"],
    ["routines and blocks in each other", "oracle", packageBody, "1-9 2-8 4-7 5-6 12-13"],
    [
        "code between dollar signs",
        "postgres",
        "CREATE FUNCTION f() RETURNS int\nAS $f$\nBEGIN\n  RETURN 1;\nEND\n$f$;\n\nDO $$\nSELECT 1\n$$;",
        "1-6 2-5 3-4 8-10",
    ],
    [
        "a custom delimiter",
        "mysql",
        "DELIMITER //\nCREATE PROCEDURE p()\nBEGIN\n  SELECT 1;\nEND//\nDELIMITER ;\nSELECT (\n  1\n);",
        "2-5 3-4 7-9",
    ],
    [
        "a trigger next to a transaction",
        "sqlite",
        "BEGIN;\nCREATE TRIGGER t AFTER INSERT ON a\nBEGIN\n  SELECT 1;\nEND;\nCOMMIT;",
        "2-5 3-4",
    ],
    ["comments", "sqlite", "-- one\n-- two\nSELECT 1, -- three\n2; -- four\n/* five\n*/", "1-2 3-4 5-6"],
    ["what is not closed yet", "mssql", "SELECT (\n1,\nGO\nBEGIN\nSELECT 1\nSELECT 2\nGO\nSELECT '\nFROM t", "1-2 4-5 8-9"],
])("%s can be folded", (_, dialect, text, expected) => {
    expect(folds(dialect, text)).toBe(expected);
});

// Many of these words or signs change their meaning with their place: GO is a keyword only when it
// begins a line, `rem` a comment only there, and `count` a function only before a parenthesis. The
// code in a DO body gets its own tokens, whereas other text between dollar signs is one string.
test.each<[Dialect, string, (typeof tokenKinds)[number], string[]]>([
    ["mssql", "GO\nSELECT GO, t.[order], t.date, [it's] FROM #t\nGO 2 -- it's\n", "keyword", ["GO", "SELECT", "FROM", "GO 2"]],
    ["mssql", "SELECT N'it''s', '/*' /* a /* ' */ b */, 'c", "string", ["N'it''s'", "'/*'", "'c"]],
    ["mssql", "SELECT $5.50, $ROWGUID, @a, 1.5", "number", ["$5.50", "1.5"]],
    ["oracle", "rem it's one\nSELECT rem FROM t;\nREMARK\nremit();", "comment", ["rem it's one", "REMARK"]],
    ["mysql", "SELECT 'it\\'s', \"a\"\"b\", `c'`, 5--1 # it's\n, '\n🐘'", "string", ["'it\\'s'", '"a""b"', "'", "🐘'"]],
    ["oracle", "SELECT q'[it's]', NQ'!a'!', 'b' FROM t WHERE a = :b / 2;\n/\n", "string", ["q'[it's]'", "NQ'!a'!'", "'b'"]],
    [
        "postgres",
        "SELECT $$it's$$, $a$ $$ $a$, E'\\'', 'x\\' AS $1;\nDO $$ BEGIN RAISE 'a'; -- it's $$;\nSELECT 'b'",
        "string",
        ["$$it's$$", "$a$ $$ $a$", "E'\\''", "'x\\'", "'a'", "'b'"],
    ],
    ["sqlite", "SELECT :a, ?1, @b, count(c), count FROM t", "variable", [":a", "?1", "@b"]],
    ["sqlite", "SELECT :a, ?1, @b, count(c), count FROM t", "function", ["count"]],
])("%s: %j has these of the kind %s", (dialect, text, kind, expected) => {
    expect(tokens(dialect, text, kind)).toEqual(expected);
});

/**
 * Includes positions and unnamed nodes, so trees that differ only in where a word ends aren't
 * equal.
 */
const showNode = (node: Node): string => `${node.type}${node.startIndex}-${node.endIndex}(${node.children.map(showNode).join("")})`;

test.each(dialects)("in %s, no text causes an error, and an updated tree equals a new one", (dialect) => {
    const random = randomNumbers(7);
    // Besides ordinary words, the pieces contain signs that open or close quotes, comments and
    // bodies, since one of these can change how all the text after it is read.
    const pieces = [
        ...`${procedure}\n${packageBody}`.match(/\w+|\s+|[^\w\s]/g)!,
        ..."'|\"|`|[|]|--|/*|*/|$$|AS $$|$a$|\nDELIMITER //\n|//|\n/\n|.|é|🐘".split("|"),
    ];
    const piece = (): string => pieces[random(pieces.length)]!;
    for (let run = 0; run < 100; run++) {
        let text = Array.from({ length: random(100) }, piece).join(" ");
        const changing = treeOf(dialect, text);
        for (let change = 0; change < 5; change++) {
            const start = random(text.length + 1);
            // Replaces up to seven characters by a piece, or just removes them in about a third of
            // the cases. The start may be the end of the text, and a cut may split the two halves
            // of the emoji.
            text = text.slice(0, start) + (random(3) > 0 ? piece() : "") + text.slice(start + random(8));
            changing.update(text);
            const fresh = treeOf(dialect, text);
            // The text serves as the message, so a failure shows the script that caused it.
            expect(fresh.tree.rootNode.hasError, text).toBe(false);
            expect(showNode(changing.tree.rootNode), text).toBe(showNode(fresh.tree.rootNode));
            // Trees occupy WebAssembly memory, which isn't collected like other objects, and this
            // loop makes 500 fresh ones per dialect.
            fresh.delete();
        }
        changing.delete();
    }
});
