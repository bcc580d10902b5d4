/*
 * Checks how T-SQL text is cut into tokens, without a parser. Each test hands a snippet to one
 * helper, which runs a new lexer over it and returns the names, texts and places of the visible
 * tokens together with the errors. A test then compares only the parts of that result it is about.
 */
import { BaseErrorListener, CharStream, Token } from "antlr4ng";
import { expect, test } from "vitest";
import { TSqlLexer } from "./generated/TSqlLexer.ts";

function lex(text: string) {
    const errors: string[] = [];
    class Listener extends BaseErrorListener {
        public override syntaxError(_lexer: unknown, _symbol: unknown, line: number, column: number, message: string): void {
            errors.push(`${line}:${column} ${message}`);
        }
    }
    const lexer = new TSqlLexer(CharStream.fromString(text));
    // ANTLR gives a new lexer a listener that writes to the console. Without it, errors end up
    // only in the array.
    lexer.removeErrorListeners();
    lexer.addErrorListener(new Listener());
    // Tokens on other channels are dropped, and getAllTokens leaves out EOF, so the names end with
    // the last visible token.
    const tokens = lexer.getAllTokens().filter((token) => token.channel === Token.DEFAULT_CHANNEL);
    const names = tokens.map((token) => TSqlLexer.symbolicNames[token.type]).join(" ");
    // Lines count from 1, columns from 0.
    const places = tokens.map((token) => `${token.line}:${token.column}`);
    return { names, texts: tokens.map((token) => token.text), places, errors };
}

test.for([
    // words, in any letter case
    ["select Select SELECT", "SELECT SELECT SELECT"],
    ["GO GOTO GOAL decimal r HH _ naïve 表１", "GO GOTO ID ID R HOUR_ABBR ID ID ID"],
    ["exec TRY_CONVERT try_parse try_cast", "EXECUTE CONVERT PARSE TRY_CAST"],
    ["yyyy qq m dy d", "YEAR_ABBR QUARTER_ABBR MONTH_ABBR DAYOFYEAR_ABBR DAY_ABBR"],
    ["ww n s isowk", "WEEK_ABBR MINUTE_ABBR SECOND_ABBR ISO_WEEK_ABBR"],
    // names between quotes and brackets
    ["[a]]b] [value] [ value]", "SQUARE_BRACKET_ID VALUE_SQUARE_BRACKET SQUARE_BRACKET_ID"],
    ['"a""b" "" "default" "Null"', "DOUBLE_QUOTE_ID DOUBLE_QUOTE_BLANK DEFAULT_DOUBLE_QUOTE NULL_DOUBLE_QUOTE"],
    ["@a @@rowcount @@fetch_status @@CURSOR_ROWS #t ##t", "LOCAL_ID LOCAL_ID FETCH_STATUS CURSOR_ROWS TEMP_ID TEMP_ID"],
    ["$action $identity $partition.f $-12.5", "DOLLAR_ACTION DOLLAR IDENTITY DOLLAR_PARTITION DOT ID DOLLAR MINUS FLOAT"],
    // constants
    ["'it''s' N'x' '' n 'x'", "STRING STRING STRING MINUTE_ABBR STRING"],
    ["1 -1 1.5 .5 1. 1e3 1.5E-3 0xFf 0x", "DECIMAL MINUS DECIMAL FLOAT FLOAT FLOAT REAL REAL BINARY BINARY"],
    ["10.0.0.1", "IPV4_ADDR"],
    // operators
    ["a<=b < = <> !=", "ID LESS EQUAL ID LESS EQUAL LESS GREATER EXCLAMATION EQUAL"],
    ["a+=1 + = || | ::", "ID PLUS_ASSIGN DECIMAL PLUS EQUAL DOUBLE_BAR BIT_OR DOUBLE_COLON"],
    ["TCP://h:5022", "TCP COLON DOUBLE_FORWARD_SLASH ID COLON DECIMAL"],
    // a drive ends with its backslash, so that a label of one letter stays a label
    ["c:\\x\\y c: \\\\srv", "DISK_DRIVE ID BACKSLASH DAYOFYEAR_ABBR ID COLON DOUBLE_BACK_SLASH ID"],
    // hidden from the parser
    ["a/* x */b--c\r\nd\u00A0e", "ID ID DAY_ABBR ID"],
    ["a/* x /* y */ z /*/*/ **/*/*/b", "ID ID"],
    // an unclosed inner comment costs only its own characters
    ["/* x/*.sql */ a /* y/*.sql */ b", "ID ID"],
])("%s", ([text, names]) => {
    // An empty list matches only an empty list, so a case with the right names still fails if a
    // character was rejected.
    expect(lex(text!)).toMatchObject({ names, errors: [] });
});

test("tokens keep their original text", () => {
    expect(lex("SeLeCt @Ä, [a]]b]").texts).toEqual(["SeLeCt", "@Ä", ",", "[a]]b]"]);
});

test.for(["/* x\n/* y */\n*/ a", "/* x\n/* y\n*/ a"])("the line and column are right after %s", (text) => {
    expect(lex(text).places).toEqual(["3:3"]);
});

// `SELECT ` fills columns 0 to 6, so the bad character is at 1:7. What follows it must still
// become tokens.
test.for([
    ['SELECT "a\nFROM t', "ID FROM ID", `1:7 token recognition error at: '"'`],
    ["SELECT [a\nFROM t", "ID FROM ID", "1:7 token recognition error at: '['"],
    ["SELECT ¤ a\nFROM t", "ID FROM ID", "1:7 token recognition error at: '¤'"],
])("%s loses only one character", ([text, rest, error]) => {
    expect(lex(text!)).toMatchObject({ names: `SELECT ${rest}`, errors: [error] });
});

// Unlike an unclosed double quote, this is no lexer error. The GO on the next line must stay a
// token of its own.
test("an unclosed quote is a separate token", () => {
    expect(lex("PRINT 'a\nGO")).toMatchObject({ names: "PRINT SINGLE_QUOTE ID GO", errors: [] });
});
