/*
 * Checks the generated PostgreSQL lexer on its own, without a parser. `lex` reads a text to its
 * end and turns the visible tokens into parallel lists of type names, texts and places, of which
 * each test compares what it needs. The tables cover well-formed and malformed text, and the last
 * test reads the lexer's static tables instead of tokens.
 */
import { CharStream, Token } from "antlr4ng";
import { expect, test } from "vitest";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";

function lex(text: string) {
    // `getAllTokens` leaves out the token for the end of the file, so no row has to expect one.
    const tokens = new PlPgSqlLexer(CharStream.fromString(text)).getAllTokens();
    // Tokens on other channels don't reach the parser, so the expected names leave them out.
    const visible = tokens.filter((token) => token.channel === Token.DEFAULT_CHANNEL);
    const names = visible.map((token) => PlPgSqlLexer.symbolicNames[token.type]).join(" ");
    // Lines count from 1 and columns from 0, so a text begins at `1:0`.
    return { names, texts: visible.map((token) => token.text), places: visible.map((token) => `${token.line}:${token.column}`) };
}

// Many rows put near cases side by side. `5.` is a single number, but in `1..10` the first number
// has to stop before both dots. Likewise `#-` in `a#-1` is one operator, while `*-` in `a*-1` is
// split into two tokens.
test.for([
    // words, in any letter case
    ["select Selected null NULL_P a$b привет 表１ 😀", "SELECT Identifier NULL_P Identifier Identifier Identifier Identifier Identifier"],
    ["BREATH BREADTH", "BREADTH Identifier"],
    ['"a""b" u&"a" "', "QuotedIdentifier UnicodeQuotedIdentifier UnterminatedQuotedIdentifier"],
    ["${schema}.t :{?x}", "PLSQLVARIABLENAME DOT Identifier PLSQLIDENTIFIER"],
    // numbers
    ["42 1_000 0x1F 0o17 0b101 -5", "Integral Integral HexadecimalIntegral OctalIntegral BinaryIntegral MINUS Integral"],
    ["1.5e10 .5 5. 1e3 1..10", "Numeric Numeric Numeric Numeric Integral DOT_DOT Integral"],
    // strings
    [
        "'it''s' '' U&'a' b'01' X'1f'",
        "StringConstant StringConstant UnicodeEscapeStringConstant BinaryStringConstant HexadecimalStringConstant",
    ],
    [String.raw`E'a\'b' 'c\' e'''\\'`, "EscapeStringConstant StringConstant EscapeStringConstant"],
    // the server joins strings in successive lines, so the parser sees only the first
    ["'a' -- x\n'b'\n\n 'c' 'd'", "StringConstant StringConstant"],
    ["'a' /* x */\n'b'", "StringConstant StringConstant"],
    ["E'a' 'b'\n, 'c'", "EscapeStringConstant StringConstant COMMA StringConstant"],
    [
        "$$$$ $$ $1 $$",
        "BeginDollarStringConstant EndDollarStringConstant BeginDollarStringConstant DollarText DollarText EndDollarStringConstant",
    ],
    ["$1 $ x", "PARAM Dollar Identifier"],
    // an operator ends in a plus or minus only if it contains one of the rarer characters
    ["a=-1 a#-1 a*-1", "Identifier EQUAL MINUS Integral Identifier Operator Integral Identifier STAR MINUS Integral"],
    ["a->-1 a@-1 a+-+1", "Identifier Operator MINUS Integral Identifier Operator Integral Identifier PLUS MINUS PLUS Integral"],
    ["<<lbl>> <<= != <=> :: :=", "LESS_LESS Identifier GREATER_GREATER Operator Operator Operator TYPECAST COLON_EQUALS"],
    // an operator always ends where a comment begins
    ["+-- x\n#--\n*/* x */<@/**/", "PLUS Operator STAR Operator"],
    ["a/* x /* y */ z /*/*/ **/*/*/b", "Identifier Identifier"],
    // FORMAT is a clause after a value or a type, and a name elsewhere
    ["f(a format json)", "Identifier OPEN_PAREN Identifier FORMAT_LA JSON CLOSE_PAREN"],
    ["RETURNING text FORMAT /* x */\nJSON", "RETURNING TEXT_P FORMAT_LA JSON"],
    ["EXPLAIN (FORMAT JSON)", "EXPLAIN OPEN_PAREN FORMAT JSON CLOSE_PAREN"],
    ["a FORMAT jsonb", "Identifier FORMAT Identifier"],
    // message levels are never names, so they may be values of their own settings
    [
        'SET client_min_messages = warning; SET "client_min_messages" TO info; info',
        "SET Identifier EQUAL Identifier SEMI SET QuotedIdentifier TO Identifier SEMI INFO",
    ],
    // psql's commands aren't part of a statement, but some of them end it
    ["\\set x 'a\\b;'; c\nSELECT 1 \\gx\nSELECT \\echo \\\\ 2\\;", "SELECT Integral SEMI SELECT Integral SEMI"],
    // the rows of a COPY aren't SQL
    ["COPY t FROM stdin; -- rows:\n1\tit's\n\\.\nSELECT", "COPY Identifier FROM STDIN SEMI SELECT"],
    ["COPY t FROM stdin;\nSELECT * FROM t", "COPY Identifier FROM STDIN SEMI SELECT STAR FROM Identifier"],
])("%s", ([text, names]) => {
    // Compares only the types, so a row doesn't show how the text is divided among them.
    expect(lex(text!).names).toBe(names);
});

// Each text must become exactly one token, even if it contains a semicolon or a line break. A
// doubled quote doesn't close a string, so `'it'';` is still open at its end.
test.for([
    ["/* WHERE id = 1;", "UnterminatedBlockComment"],
    ["/* /* */ x\n;", "UnterminatedBlockComment"],
    ["'it''s;", "UnterminatedStringConstant"],
    ["'it'';", "UnterminatedStringConstant"],
    [String.raw`E'it\'`, "UnterminatedEscapeStringConstant"],
    ["E'", "UnterminatedEscapeStringConstant"],
    ["E'\0'", "InvalidEscapeStringConstant"],
    ['"a b;', "UnterminatedQuotedIdentifier"],
    ['""', "InvalidQuotedIdentifier"],
    ["B'102'", "InvalidBinaryStringConstant"],
    ["X'1FG", "InvalidUnterminatedHexadecimalStringConstant"],
    ["{", "ErrorCharacter"],
    ["\u00A0", "ErrorCharacter"],
    ["\\", "ErrorCharacter"],
])("the parser receives malformed text: %j", ([text, name]) => {
    // The word in front shows that the malformed part leaves earlier tokens alone. Comparing the
    // complete list of texts also shows that no character is lost.
    expect(lex(`DELETE ${text}`)).toMatchObject({ names: `DELETE_P ${name}`, texts: ["DELETE", text] });
});

test("a dollar quote ends only at its own tag", () => {
    // `$a$` and `$$` are other tags, and `$FN$` differs in letter case, so all three are content.
    const { texts } = lex("$fn$ $a$ $FN$ $$ $fn$ x");
    // The content may arrive in several tokens, so everything between the first and the last two
    // is joined before it is compared.
    expect([texts[0], texts.slice(1, -2).join(""), ...texts.slice(-2)]).toEqual(["$fn$", " $a$ $FN$ $$ ", "$fn$", "x"]);
});

test("tokens have the right position even after text that was read twice", () => {
    expect(lex("1..2 /* /* \n */ */ E'a\n'\n'b\n' x").places).toEqual(["1:0", "1:1", "1:3", "2:7", "5:2"]);
});

// Code that stores or compares the numbers of token types depends on their order. The samples
// reach from the first type to the last, so a type added or removed between two of them shows up
// as a shift.
test("the tokens keep their numbers", () => {
    const { vocabulary, ruleNames, modeNames } = new PlPgSqlLexer(CharStream.fromString(""));
    // `getDisplayName` gives the quoted literal where a type has one and the symbolic name
    // otherwise, as for `Identifier`.
    const shown = [1, 7, 30, 46, 126, 553, 554, 589, 598, 599].map((type) => vocabulary.getDisplayName(type));
    expect(shown).toEqual(["'$'", "';'", "'JSON'", "'BREATH'", "'SELECT'", "'FORMAT'", "Identifier", "ErrorCharacter", "'\\'", "'''"]);
    // Index 0 belongs to no token type, so 600 entries go with 599 as the highest number.
    expect([PlPgSqlLexer.symbolicNames.length, PlPgSqlLexer.literalNames.filter(Boolean).length]).toEqual([600, 553]);
    // `MetaOther` is the last of 617 rules, at index 616, so a rule inserted before it would move
    // it.
    expect([ruleNames.length, ruleNames.indexOf("MetaOther"), modeNames.length]).toEqual([617, 616, 6]);
});
