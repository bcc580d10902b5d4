import { BaseErrorListener, CharStream, Token, Transition } from "antlr4ng";
import { quickest } from "../../tools/quickest.ts";
import { expect, test } from "vitest";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { newestVersion, readSqlModes } from "./serverSettings.ts";

const lexerFor = (text: string, serverVersion: number, modes = ""): MySQLLexer =>
    Object.assign(new MySQLLexer(CharStream.fromString(text)), { serverVersion, sqlModes: readSqlModes(modes) });

function lex(text: string, serverVersion = newestVersion, modes = "") {
    const errors: string[] = [];
    class Listener extends BaseErrorListener {
        public override syntaxError(_lexer: unknown, _symbol: unknown, line: number, column: number, message: string): void {
            errors.push(`${line}:${column} ${message}`);
        }
    }
    const lexer = lexerFor(text, serverVersion, modes);
    lexer.removeErrorListeners();
    lexer.addErrorListener(new Listener());
    const tokens = lexer.getAllTokens().filter((token) => token.channel === Token.DEFAULT_CHANNEL);
    const names = tokens.map((token) => MySQLLexer.symbolicNames[token.type]!.replace(/_(SYMBOL|OPERATOR)$/, "")).join(" ");
    const places = tokens.map((token) => `${token.line}:${token.column}`);
    return { names, texts: tokens.map((token) => token.text), places, errors };
}

test.for([
    ["select Select SELECT", "SELECT SELECT SELECT"],
    ["INT1 integer SCHEMA rlike fields", "TINYINT INT DATABASE REGEXP COLUMNS"],
    // functions are keywords only directly before their bracket
    ["COUNT(1) count (1)", "COUNT OPEN_PAR INT_NUMBER CLOSE_PAR IDENTIFIER OPEN_PAR INT_NUMBER CLOSE_PAR"],
    ["MID(a) now current_date SESSION_USER()", "SUBSTRING OPEN_PAR IDENTIFIER CLOSE_PAR IDENTIFIER CURDATE USER OPEN_PAR CLOSE_PAR"],
    // names
    ["a.select t.2024 `u`.2fa", "IDENTIFIER DOT IDENTIFIER IDENTIFIER DOT IDENTIFIER BACK_TICK_QUOTED_ID DOT IDENTIFIER"],
    [
        "@select @a.b:=1 @`a``b` @@global.x",
        "AT_SIGN IDENTIFIER AT_SIGN IDENTIFIER ASSIGN INT_NUMBER AT_SIGN BACK_TICK_QUOTED_ID AT_AT_SIGN GLOBAL DOT IDENTIFIER",
    ],
    ["16M 1e 0xZ naïve 表 $x", "IDENTIFIER IDENTIFIER IDENTIFIER IDENTIFIER IDENTIFIER IDENTIFIER"],
    ["_utf8mb4'x' _id", "UNDERSCORE_CHARSET SINGLE_QUOTED_TEXT IDENTIFIER"],
    // constants
    ["'it''s' 'it\\'s' '\\\\' ''", "SINGLE_QUOTED_TEXT SINGLE_QUOTED_TEXT SINGLE_QUOTED_TEXT SINGLE_QUOTED_TEXT"],
    ["\"it's\" N'x' \\N", "DOUBLE_QUOTED_TEXT NCHAR_TEXT NULL2"],
    ["$$return$$ $a$ $$ $a$", "DOLLAR_QUOTED_STRING_TEXT DOLLAR_QUOTED_STRING_TEXT"],
    ["1 1.5 .5 1.", "INT_NUMBER DECIMAL_NUMBER DECIMAL_NUMBER DECIMAL_NUMBER"],
    ["1e5 .5E-3 1e5x", "FLOAT_NUMBER FLOAT_NUMBER FLOAT_NUMBER IDENTIFIER"],
    ["0x1F x'1f' 0b01 b'1'", "HEX_NUMBER HEX_NUMBER BIN_NUMBER BIN_NUMBER"],
    // operators
    ["a<>b != <=> ->>", "IDENTIFIER NOT_EQUAL IDENTIFIER NOT_EQUAL NULL_SAFE_EQUAL JSON_UNQUOTED_SEPARATOR"],
    // hidden from the parser
    ["1/* x */--1 -- x\n2 # x\n--\n3 --", "INT_NUMBER MINUS MINUS INT_NUMBER INT_NUMBER INT_NUMBER"],
    ["2*/**/3 */", "INT_NUMBER MULT INT_NUMBER MULT DIV"],
    // comments for the server
    ["/*!50003 CREATE*/ /*! 1 */ /*!080017 2*/ /*!99999 3 */ 4", "CREATE INT_NUMBER INT_NUMBER INT_NUMBER"],
])("%s", ([text, names]) => {
    expect(lex(text!)).toMatchObject({ names, errors: [] });
});

test("an integer gets the smallest type that can store it", () => {
    const { determineNumericType } = MySQLLexer.prototype;
    const typesOf = (...texts: string[]) => texts.map((text) => MySQLLexer.symbolicNames[determineNumericType(text)]);
    expect(typesOf("", "0", "00000000000000000000000", "+2147483647", "-2147483648")).toEqual(Array(5).fill("INT_NUMBER"));
    expect(typesOf("2147483648", "9223372036854775807")).toEqual(Array(2).fill("LONG_NUMBER"));
    expect(typesOf("-2147483649", "-9223372036854775808")).toEqual(Array(2).fill("LONG_NUMBER"));
    expect(typesOf("9223372036854775808", "18446744073709551615")).toEqual(Array(2).fill("ULONGLONG_NUMBER"));
    expect(typesOf("18446744073709551616", "-9223372036854775809", "9".repeat(99))).toEqual(Array(3).fill("DECIMAL_NUMBER"));
    expect(lex("2147483648").names).toBe("LONG_NUMBER");
});

test.for([
    ["MASTER_HOST SOURCE_HOST", 80022, "MASTER_HOST IDENTIFIER"],
    ["MASTER_HOST SOURCE_HOST", 80023, "MASTER_HOST SOURCE_HOST"],
    ["MASTER_HOST SOURCE_HOST MASTER_TLS_CIPHERSUITES", 80024, "IDENTIFIER SOURCE_HOST MASTER_TLS_CIPHERSUITES"],
    ["REMOTE QUALIFY rank", 50700, "REMOTE IDENTIFIER IDENTIFIER"],
    ["/*!80017 a */ /*!80018 b */ c", 80017, "IDENTIFIER IDENTIFIER"],
] as const)("%s at version %i", ([text, version, names]) => {
    expect(lex(text, version).names).toBe(names);
});

test("keywords that the server doesn't have are listed", () => {
    expect(lexerFor("", 80023).missingWords()).not.toContain("MASTER_SYMBOL");
    expect(lexerFor("", 80024).missingWords()).toContain("MASTER_SYMBOL");
    expect(lexerFor("", 50700).missingWords()).toEqual(expect.arrayContaining(["RANK_SYMBOL", "REPLICA_SYMBOL"]));
});

test.for([
    ["a || b", "PIPES_AS_CONCAT", "IDENTIFIER CONCAT_PIPES IDENTIFIER"],
    ["NOT a", "HIGH_NOT_PRECEDENCE", "NOT2 IDENTIFIER"],
    ["max (a)", "strict_all_tables, ansi", "MAX OPEN_PAR IDENTIFIER CLOSE_PAR"],
    ["'C:\\' a", "NO_BACKSLASH_ESCAPES", "SINGLE_QUOTED_TEXT IDENTIFIER"],
] as const)("%s with %s", ([text, modes, names]) => {
    expect(lex(text).names).not.toBe(names);
    expect(lex(text, newestVersion, modes)).toMatchObject({ names, errors: [] });
});

test("each token has its text and position, even if two come from one match", () => {
    expect(lex("SELECT 'a\nb', t.c\n, @d")).toMatchObject({
        texts: ["SELECT", "'a\nb'", ",", "t", ".", "c", ",", "@", "d"],
        places: ["1:0", "1:7", "2:2", "2:4", "2:5", "2:6", "3:0", "3:2", "3:3"],
    });
});

test.for([
    ["SELECT 'a\nFROM t", "IDENTIFIER FROM IDENTIFIER", "This ' is never closed."],
    ["SELECT /* a\nFROM t", "IDENTIFIER FROM IDENTIFIER", "This /* is never closed."],
    ["SELECT $b$ a\nFROM t", "IDENTIFIER FROM IDENTIFIER", "This $b$ is never closed."],
    ["SELECT \\ a\nFROM t", "IDENTIFIER FROM IDENTIFIER", "Unexpected '\\'."],
])("%j loses only the invalid part", ([text, rest, error]) => {
    expect(lex(text!)).toMatchObject({ names: `SELECT ${rest}`, errors: [`1:7 ${error}`] });
});

test.for(["'\\", "/*", "/*!99999 ", "$a$ ", "'a\\'\\'", "`a``", "$$"])("the time for unclosed %j grows only with the length", (piece) => {
    expect(quickest(() => lex(piece.repeat(20_000)))).toBeLessThan(2000);
});

test("the tokens keep their numbers", () => {
    const { atn, literalNames, ruleNames, symbolicNames, vocabulary } = new MySQLLexer(CharStream.fromString(""));
    expect([symbolicNames.length, ruleNames.length]).toEqual([834, 903]);
    // 120 keywords that only some servers have, and 7 conditions on the text.
    const conditions = atn.states
        .flatMap((state) => state?.transitions ?? [])
        .filter(({ transitionType }) => transitionType === Transition.PREDICATE);
    expect(conditions).toHaveLength(127);
    expect([1, 42, 48, 665, 666, 816, 832, 833].map((type) => vocabulary.getDisplayName(type))).toEqual([
        "NOT2_SYMBOL",
        "'\\N'",
        "ACCESSIBLE_SYMBOL",
        "ZEROFILL_SYMBOL",
        "PERSIST_SYMBOL",
        "TABLESAMPLE_SYMBOL",
        "DASHDASH_COMMENT",
        "'<>'",
    ]);
    expect(literalNames.flatMap((name, type) => (name ? [type] : []))).toEqual([
        ...Array.from({ length: 34 }, (_, index) => 6 + index),
        41,
        42,
        43,
        833,
    ]);
});
