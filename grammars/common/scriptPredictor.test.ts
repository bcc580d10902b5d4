/*
 * Parses T-SQL texts twice, once with the parser's own predictions and once with the runtime's,
 * and compares the resulting trees as text. A second test has each dialect parse deeply nested
 * brackets and counts the calls of `Foresight.next`, which, unlike a time limit, doesn't depend on
 * the machine.
 */
import { CharStream, CommonTokenStream, ParserATNSimulator, type ParserRuleContext } from "antlr4ng";
import { expect, test, vi } from "vitest";
import { dialects, type DialectId } from "../dialects.ts";
import { TSqlLexer } from "../tsql/generated/TSqlLexer.ts";
import { TSqlParser } from "../tsql/generated/TSqlParser.ts";
import { Foresight } from "./foresight.ts";
import { treeText } from "./treeText.ts";

function parse(text: string, adapt?: (parser: TSqlParser) => void): string {
    const parser = new TSqlParser(new CommonTokenStream(new TSqlLexer(CharStream.fromString(text))));
    adapt?.(parser);
    const tree: ParserRuleContext = parser.tsql_file();
    // Without this, two parsers that recover from the same mistake alike would pass as equal.
    expect(parser.numberOfSyntaxErrors).toBe(0);
    return treeText(tree, TSqlParser.ruleNames);
}

/** The runtime's own predictor is slow, but its answers are right by definition. */
function asTheRuntimeDoes(parser: TSqlParser): void {
    const { atn, decisionToDFA, sharedContextCache } = parser.interpreter;
    const simulator = new ParserATNSimulator(parser, atn, decisionToDFA, sharedContextCache);
    // Replaces `choose` on this one instance, so parsers created later keep their own.
    Object.assign(parser, { choose: (decision: number) => simulator.adaptivePredict(parser.tokenStream, decision, parser.context!) });
}

const statements = [
    "SELECT a FROM t",
    "SELECT a x, b = c FROM t y JOIN u JOIN v ON 1 = 1 ON 2 = 2, (SELECT 1 AS b) z WHERE (a = 1 OR (b + 1) * 2 > 3) AND NOT c IS NULL",
    "SELECT ((1)), ((SELECT 2)), f(a), REPLACE(a, REPLACE(b, '', ''), ''), REPLACE(a), -a * b + c, a.b.c FROM t (NOLOCK)",
    "(SELECT 1) UNION ALL (SELECT 2) ORDER BY 1",
    "IF 1 = 1 IF 2 = 2 PRINT 1; ELSE PRINT 2; ELSE PRINT 3",
    "BEGIN BEGIN TRY SELECT 1 SELECT 2 END TRY BEGIN CATCH THROW; END CATCH; l: GOTO l END",
    "EXEC p 1, @a = 2",
    "UPDATE t SET a = 1 FROM t WHERE CURRENT OF c",
];

test("predictions are the same as the runtime's", () => {
    // The joined texts also test where a statement ends, with `GO`, a line break or only a space
    // before the next one.
    const texts = [
        ...statements,
        statements.join("\nGO\n"),
        "CREATE PROCEDURE p AS SELECT 1 SELECT 2 CREATE PROCEDURE q AS PRINT 1 GO SELECT 3",
        `CREATE FUNCTION f () RETURNS INT AS BEGIN ${statements.join("\n")} RETURN 1; RETURN 2 END GO SELECT 1`,
    ];
    for (const text of texts) {
        expect(parse(text)).toBe(parse(text, asTheRuntimeDoes));
    }
});

test.each(Object.keys(dialects) as DialectId[])("the time for nested brackets grows only with their length in %s", async (id) => {
    const { parse } = await dialects[id]();
    const text = `SELECT ${"(".repeat(200)}1${")".repeat(200)} FROM t;`;
    const steps = vi.spyOn(Foresight.prototype, "next");
    expect(parse(text).errors).toEqual([]);
    // The text has about 400 brackets, so this allows some ten steps for each. Reading the rest of
    // the row again at each opening bracket would take 200 + 199 + ... + 1 = 20,100.
    expect(steps.mock.calls.length).toBeLessThan(4000);
    // The dialects share this prototype, so calls would otherwise add up from case to case.
    steps.mockRestore();
});
