/*
 * Tests batchSpans with fixed examples, then against a slower method on 10,000 random texts. That
 * method, batchesByLexer, takes strings, names and comments from the generated lexer instead of
 * scanning for them. The random numbers are seeded, so a failing text comes up again in the next
 * run.
 */
import { CharStream, Token } from "antlr4ng";
import { expect, test } from "vitest";
import { TSqlLexer } from "../../grammars/tsql/generated/TSqlLexer.ts";
import { randomNumbers } from "../testSupport.ts";
import { batchSpans } from "./batchSpans.ts";

const batches = (text: string): string[] => batchSpans(text).map(({ start, end }) => text.slice(start, end));

// Only GO and its count are cut out. The rest of their line, with its line break, opens the next
// batch: "go 5 \r\nb" leaves " \r\nb".
test.each([
    ["SELECT a\nGO\nSELECT b", ["SELECT a\n", "\nSELECT b"]],
    ["a\r\n\t go 5 \r\nb", ["a\r\n\t ", " \r\nb"]],
    ["/* both */ GO -- here\nGO", ["/* both */ ", " -- here\n", ""]],
    ["SELECT 1 GO\nGO;\nGOTO x\nGO x\n@GO", ["SELECT 1 GO\nGO;\nGOTO x\nGO x\n@GO"]],
    [
        "'\nGO\n' \"\nGO\n\" [\nGO\n]]\nGO\n] /*\nGO\n/*\nGO\n*/\nGO\n*/",
        ["'\nGO\n' \"\nGO\n\" [\nGO\n]]\nGO\n] /*\nGO\n/*\nGO\n*/\nGO\n*/"],
    ],
    ["it's\nGO\nnever closed", ["it's\n", "\nnever closed"]],
])("%j", (text, expected) => {
    expect(batches(text)).toEqual(expected);
});

test("strings, names and comments end where the lexer ends them", () => {
    const pieces = [
        "GO",
        "GO 5",
        "\n",
        "\n",
        "\r\n",
        " ",
        "\u3000",
        "'",
        "''",
        '"',
        "[",
        "]",
        "]]",
        "/*",
        "*/",
        "/",
        "*",
        "--",
        "-",
        "a",
        "5",
        "N'",
        ";",
    ];
    const random = randomNumbers(1);
    let separators = 0;
    for (let i = 0; i < 10_000; i++) {
        const text = Array.from({ length: 1 + random(14) }, () => pieces[random(pieces.length)]).join("");
        const expected = batchesByLexer(text);
        expect(batches(text), JSON.stringify(text)).toEqual(expected);
        separators += expected.length - 1;
    }
    // Ensures that enough texts really are split; without GO lines both methods would trivially
    // agree.
    expect(separators).toBeGreaterThan(500);
});

/** The same by means of all tokens: what is visible on the line must be GO and at most a number. */
function batchesByLexer(text: string): string[] {
    const lexer = new TSqlLexer(CharStream.fromString(text));
    // Unclosed quotes are frequent here, and the default listener would report each on the
    // console.
    lexer.removeErrorListeners();
    const tokens = lexer.getAllTokens();
    let visible = text;
    for (const { channel, start, stop } of tokens) {
        if (channel !== Token.DEFAULT_CHANNEL) {
            // Hidden tokens become blanks of the same length, so offsets in both texts agree. Line
            // breaks stay, since a comment over several lines still ends a line.
            visible = visible.slice(0, start) + text.slice(start, stop + 1).replace(/[^\r\n]/g, " ") + visible.slice(stop + 1);
        }
    }
    const found: string[] = [];
    let from = 0;
    for (const { start } of tokens.filter(({ type }) => type === TSqlLexer.GO)) {
        // The lookahead rejects "GO 5 a": after GO and its number only blanks may follow up to the
        // line's end.
        const [separator] = /^GO(?: +\d+)?(?= *(?:[\r\n]|$))/.exec(visible.slice(start)) ?? [];
        if (separator && /(?:^|[\r\n]) *$/.test(visible.slice(0, start))) {
            found.push(text.slice(from, start));
            from = start + separator.length;
        }
    }
    return [...found, text.slice(from)];
}
