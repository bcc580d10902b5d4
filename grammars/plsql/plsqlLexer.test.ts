/*
 * Checks which tokens the PL/SQL lexer makes from short texts, and that token types keep their
 * numbers. The texts go through one helper, which returns the names and texts of the visible
 * tokens together with the reported errors.
 */
import { BaseErrorListener, CharStream, Token } from "antlr4ng";
import { expect, test } from "vitest";
import { PlSqlLexer } from "./generated/PlSqlLexer.ts";

/**
 * Reads the text to its end. The end itself adds no name, so a text of nothing but comments gives
 * an empty string.
 */
function lex(text: string) {
    const errors: string[] = [];
    class Listener extends BaseErrorListener {
        public override syntaxError(_lexer: unknown, _symbol: unknown, line: number, column: number, message: string): void {
            errors.push(`${line}:${column} ${message}`);
        }
    }
    const lexer = new PlSqlLexer(CharStream.fromString(text));
    // Without this, the runtime's default listener would also print each error to the console.
    lexer.removeErrorListeners();
    lexer.addErrorListener(new Listener());
    // Hidden tokens such as comments and spaces are dropped here, so the expected names are what
    // the parser would see.
    const tokens = lexer.getAllTokens().filter((token) => token.channel === Token.DEFAULT_CHANNEL);
    const names = tokens.map((token) => PlSqlLexer.symbolicNames[token.type]).join(" ");
    return { names, texts: tokens.map((token) => token.text), errors };
}

// Many cases show which of several possible readings wins. In `1..10` the first dot doesn't join
// the number, which gives an integer, DOUBLE_PERIOD and an integer, while in `a.1` the dot does
// join it, which leaves a letter and the number `.1`.
test.for([
    // words, in any letter case
    ["select Select SELECT selects ünïcode привет x$#_1", "SELECT SELECT SELECT REGULAR_ID REGULAR_ID REGULAR_ID REGULAR_ID"],
    ["A b null skip period percent v1", "A_LETTER REGULAR_ID NULL_ SKIP_ PERIOD_KEYWORD PERCENT_KEYWORD V1"],
    ["case-sensitive cdb$default $if $$plsql_unit", "CASESENSITIVE CDBDEFAULT DOLLAR_IF INQUIRY_DIRECTIVE"],
    // names in quotes; two of them are keywords
    ['"a b" "SHA2_512" "V1" "V2"', "DELIMITED_ID SHA2_512_Q V1_Q DELIMITED_ID"],
    // the percent sign belongs to the attribute, wherever it is
    ["t%ROWTYPE x % found 5%", "T_LETTER PERCENT_ROWTYPE REGULAR_ID PERCENT_FOUND UNSIGNED_INTEGER PERCENT"],
    // constants
    ["'it''s' '' n'x' x'0F'", "CHAR_STRING CHAR_STRING NATIONAL_CHAR_STRING_LIT HEX_STRING_LIT"],
    ["q'[it's]' Q'|a|b|' q''a'' NQ'{a}'", "CHAR_STRING CHAR_STRING CHAR_STRING NATIONAL_CHAR_STRING_LIT"],
    ["1 1.5 .5 1e3 1.5E-3 2f 1.5d", `UNSIGNED_INTEGER ${"APPROXIMATE_NUM_LIT ".repeat(6).trimEnd()}`],
    ["1..10 1. a.1", "UNSIGNED_INTEGER DOUBLE_PERIOD UNSIGNED_INTEGER UNSIGNED_INTEGER PERIOD A_LETTER APPROXIMATE_NUM_LIT"],
    [':new.x :"a b" :1 : x ?', "BINDVAR PERIOD REGULAR_ID BINDVAR COLON UNSIGNED_INTEGER COLON REGULAR_ID BINDVAR"],
    // most operators of two characters are two tokens
    ["x || y | | z", "REGULAR_ID BAR BAR REGULAR_ID BAR BAR REGULAR_ID"],
    ["=> <= <<", "EQUALS_OP GREATER_THAN_OP LESS_THAN_OP EQUALS_OP LESS_THAN_OP LESS_THAN_OP"],
    ["<> != ^= ~= ** :=", "NOT_EQUAL_OP NOT_EQUAL_OP NOT_EQUAL_OP NOT_EQUAL_OP DOUBLE_ASTERISK ASSIGN_OP"],
    // hidden from the parser
    ["x/* a /* b */ y--z\r\nz -- end", "REGULAR_ID REGULAR_ID REGULAR_ID"],
    // a script to run, its name in pieces
    ["@@tables.sql @@body.pkb u@db", "START_CMD TABLES PERIOD SQL START_CMD BODY PERIOD FILE_EXT REGULAR_ID AT_SIGN REGULAR_ID"],
])("%s", ([text, names]) => {
    // The texts aren't compared, but the empty list must match exactly, so a single reported error
    // fails the case.
    expect(lex(text!)).toMatchObject({ names, errors: [] });
});

// These commands count only at the start of the text or after a line feed; a lone carriage return
// isn't enough. They take the rest of their line, so the quote in `it's` opens no string. PROMPT
// leaves a visible token and REM leaves none.
test.for([
    ["PROMPT it's; done\nCOMMIT", "PROMPT_MESSAGE COMMIT"],
    ["COMMIT;\r\nprompt\r\npro x\r\nCOMMIT", "COMMIT SEMICOLON PROMPT_MESSAGE PROMPT_MESSAGE COMMIT"],
    ["REM it's\nremark\nrem", ""],
    // not at the start of a line, or only the start of a word
    [" PROMPT x\n rem x", "REGULAR_ID REGULAR_ID REGULAR_ID REGULAR_ID"],
    ["\rREMARK x", "REGULAR_ID REGULAR_ID"],
    ["PROMPT_ID\nprompt(1)\nPROCEDURE\nREMOVE", "REGULAR_ID REGULAR_ID LEFT_PAREN UNSIGNED_INTEGER RIGHT_PAREN PROCEDURE REMOVE"],
])("a line of SQL*Plus: %j", ([text, names]) => {
    expect(lex(text!)).toMatchObject({ names, errors: [] });
});

test("a character that begins no token is reported and skipped", () => {
    // Lines count from 1 and columns from 0, so the backquote is at 1:2. The double quote has no
    // partner before the line ends, so it alone is skipped and `c` is read as a token of its own.
    expect(lex('a ` b "c\nd')).toEqual({
        names: "A_LETTER REGULAR_ID C_LETTER REGULAR_ID",
        texts: ["a", "b", "c", "d"],
        errors: ["1:2 token recognition error at: '`'", `1:6 token recognition error at: '"'`],
    });
});

test("an unclosed quote is a separate token", () => {
    // Only the quote becomes SQ. What follows is read as ordinary code, so the COMMIT on the next
    // line is still found.
    expect(lex("x := 'a;\nCOMMIT;")).toMatchObject({ names: "REGULAR_ID ASSIGN_OP SQ A_LETTER SEMICOLON COMMIT SEMICOLON", errors: [] });
});

test("the tokens keep their numbers", () => {
    const { vocabulary } = new PlSqlLexer(CharStream.fromString(""));
    // A token with a fixed spelling is shown as that spelling in single quotes, the others by
    // their symbolic name. That is why 'PERCENT' has quotes and PERCENT_FOUND has none.
    const shown = [1, 36, 440, 1226, 1373, 1376, 1721, 2382, 2443, 2458, 2478, 2480].map((type) => vocabulary.getDisplayName(type));
    expect(shown).toEqual([
        "'ABORT'",
        "'A'",
        "''+ DISKGROUP'",
        "'NULL'",
        "PERCENT_FOUND",
        "'PERCENT'",
        "FILE_EXT",
        `'"SHA2_512"'`,
        "'%'",
        "'''",
        "REGULAR_ID",
        "SPACES",
    ]);
    // Index 0 belongs to no token, so 2481 symbolic names cover the types up to 2480, which is
    // SPACES.
    expect([PlSqlLexer.literalNames.length, PlSqlLexer.symbolicNames.length]).toEqual([2473, 2481]);
    // Rules are numbered apart from token types: there are 2498 rules but only 2480 types.
    expect([PlSqlLexer.ruleNames.length, PlSqlLexer.ruleNames.indexOf("REMARK_COMMENT")]).toEqual([2498, 2486]);
});
