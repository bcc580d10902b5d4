/*
 * Checks where SQL Server batches end by computing the ends twice. Random fragments are joined
 * into short texts; piecesOf splits each one, and batchesByTokens derives the same ends from the
 * generated lexer's tokens. The two lists must match in number and order.
 */
import { CharStream, Token } from "antlr4ng";
import { expect, test } from "vitest";
import { TSqlLexer } from "../../grammars/tsql/generated/TSqlLexer.ts";
import { randomNumbers } from "../testSupport.ts";
import { piecesOf, unclosedIn } from "./index.ts";

/**
 * The bar splits the list, so no fragment can contain one. A lone line break is listed three
 * times, which makes it likelier that a GO starts a line.
 */
const signs =
    "GO|GO 5|\nGO|a\nGO\n|a\nGO;\n|a\nGO 7\n|a\n|b|\n|\n|\n|\r\n| |\u3000|'|''|'a'|\"|[|]|]]|[a]|/*|*/|/**/|/*\n*/|/|*|--|-|a|5|N'|;".split(
        "|",
    );

test("batches, strings, names and comments end where the parser's tokens do", () => {
    const random = randomNumbers(1);
    let separators = 0;
    for (let i = 0; i < 20_000; i++) {
        const text = Array.from({ length: 1 + random(14) }, () => signs[random(signs.length)]).join("");
        // The parser continues after an unclosed quote or comment, and treats //* in its own way.
        if (!unclosedIn(text, "mssql") && !text.includes("//")) {
            const expected = batchesByTokens(text);
            separators += Math.max(0, expected.length - 1);
            const found = piecesOf(text, "mssql").map(({ end }) => end);
            expect(found, JSON.stringify(text)).toEqual(expected);
        }
    }
    expect(separators).toBeGreaterThan(1000);
});

/** Returns the ends of all visible batches. The lines between them contain only GO, maybe with a number and a semicolon. */
function batchesByTokens(text: string): number[] {
    const lexer = new TSqlLexer(CharStream.fromString(text));
    lexer.removeErrorListeners();
    const tokens = lexer.getAllTokens();
    let visible = text;
    for (const { channel, start, stop } of tokens) {
        if (channel !== Token.DEFAULT_CHANNEL) {
            // Blanks replace hidden text one for one, so a position in visible is the same
            // position in text, and line breaks remain for the tests below.
            visible = visible.slice(0, start) + text.slice(start, stop + 1).replace(/[^\r\n]/g, " ") + visible.slice(stop + 1);
        }
    }
    const ends: number[] = [];
    let from = 0;
    const add = (to: number): void => {
        if (visible.slice(from, to).trim() !== "") {
            // Comments don't make a batch visible, but the end is measured in the original text,
            // so a trailing comment still counts.
            ends.push(from + text.slice(from, to).trimEnd().length);
        }
    };
    for (const { start } of tokens.filter(({ type }) => type === TSqlLexer.GO)) {
        const [separator] = /^GO(?: +\d+)?(?: *;)?(?= *(?:[\r\n]|$))/.exec(visible.slice(start)) ?? [];
        if (separator && /(?:^|[\r\n]) *$/.test(visible.slice(0, start))) {
            add(start);
            from = start + separator.length;
        }
    }
    add(text.length);
    return ends;
}
