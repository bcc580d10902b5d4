import { Token, type DecisionState, type TokenStream } from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import type { Network } from "../common/scriptPredictor.ts";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { settledNetwork } from "./settledNetwork.ts";

/** The vocabulary has no text for keywords, because they are matched in any letter case. */
const keywords = MySQLLexer.symbolicNames.flatMap((name, type) =>
    name?.endsWith("_SYMBOL") && !MySQLLexer.literalNames[type] ? [[name, `'${name.replace("_SYMBOL", "")}'`]] : [],
);

const words = {
    query: "a statement",
    simpleStatement: "a statement",
    expr: "an expression",
    textOrIdentifier: "a name",
    identifier: "a name",
    labelIdentifier: "a name",
    roleIdentifier: "a name",
    pureIdentifier: "a name",
    dataType: "a type",
    userVariable: "a variable",
    textLiteral: "a string",
    textString: "a string",
    textStringLiteral: "a string",
    SINGLE_QUOTED_TEXT: "a string",
    ulong_number: "a number",
    ulonglongNumber: "a number",
    real_ulong_number: "a number",
    real_ulonglong_number: "a number",
    int64Literal: "a number",
    INT_NUMBER: "a number",
    // Almost any word at the start of a statement could be a label.
    COLON_SYMBOL: "",
    // Less common spellings.
    DOUBLE_QUOTED_TEXT: "",
    NCHAR_TEXT: "",
    UNDERSCORE_CHARSET: "",
    HEX_NUMBER: "",
    BIN_NUMBER: "",
    ...Object.fromEntries(keywords),
};

/** By the server's version: messages mustn't expect a keyword that the server doesn't have. */
const grammars = new Map<number, ScriptGrammar>();

function grammarFor(lexer: MySQLLexer): ScriptGrammar {
    let grammar = grammars.get(lexer.serverVersion);
    if (!grammar) {
        const missing = lexer.missingWords().map((name) => [name, ""]);
        grammar = {
            statement: "simpleStatement",
            name: "identifier",
            separators: [MySQLLexer.SEMICOLON_SYMBOL],
            landmarks: [MySQLLexer.END_SYMBOL],
            words: { ...words, ...Object.fromEntries(missing) },
        };
        grammars.set(lexer.serverVersion, grammar);
    }
    return grammar;
}

/** Rules that may end with an alias. */
const rulesWithAlias = new Set(["selectItem", "singleTable", "derivedTable", "deleteStatement"]);

/** What comes after the END of a block. */
const behindEnd = new Set([
    Token.EOF,
    MySQLLexer.SEMICOLON_SYMBOL,
    MySQLLexer.IF_SYMBOL,
    MySQLLexer.CASE_SYMBOL,
    MySQLLexer.LOOP_SYMBOL,
    MySQLLexer.REPEAT_SYMBOL,
    MySQLLexer.WHILE_SYMBOL,
]);

/** The conditions of the MySQL grammar. They depend only on the server's settings, so each has one answer for a complete text. */
export abstract class MySQLParserSupport extends ScriptParser {
    private readonly serverVersion: number;
    private readonly sqlModes: ReadonlySet<string>;

    /** Takes the settings from the lexer that reads the text. */
    public constructor(input: TokenStream) {
        const lexer = input.tokenSource as MySQLLexer;
        super(input, grammarFor(lexer));
        this.serverVersion = lexer.serverVersion;
        this.sqlModes = lexer.sqlModes;
    }

    /** Predictions use the part of the grammar that the settings allow. */
    protected override adapt({ atn }: Network): Network {
        return settledNetwork(this, atn);
    }

    /** In a block, an END after a statement without its semicolon isn't an alias. */
    public override skips({ ruleIndex }: DecisionState): boolean {
        return (
            this.tokens.nextType() === MySQLLexer.END_SYMBOL
            && behindEnd.has(this.tokenStream.LA(2))
            && rulesWithAlias.has(this.ruleNames[ruleIndex]!)
            && this.getInvokingContext(this.getRuleIndex("compoundStatementList")) !== null
        );
    }

    /** In a block, a word that begins no statement is read as a label without its colon. */
    public override culpritOf(token: Token): Token {
        return this.context?.ruleIndex === this.getRuleIndex("label") ? (this.context.start ?? token) : token;
    }

    /** The body of a routine in another language is a string: `AS $$ ... $$`. */
    public isStoredRoutineBody(): boolean {
        return this.serverVersion >= 80032;
    }

    public isSelectStatementWithInto(): boolean {
        return true;
    }

    /** Whether a text in double quotes is a name. */
    public isPureIdentifier(): boolean {
        return this.sqlModes.has("ANSI_QUOTES");
    }

    /** Whether a text in double quotes is a string. */
    public isTextStringLiteral(): boolean {
        return !this.isPureIdentifier();
    }

    public isServerVersionGe80004(): boolean {
        return this.serverVersion >= 80004;
    }
    public isServerVersionGe80011(): boolean {
        return this.serverVersion >= 80011;
    }
    public isServerVersionGe80013(): boolean {
        return this.serverVersion >= 80013;
    }
    public isServerVersionGe80014(): boolean {
        return this.serverVersion >= 80014;
    }
    public isServerVersionGe80016(): boolean {
        return this.serverVersion >= 80016;
    }
    public isServerVersionGe80017(): boolean {
        return this.serverVersion >= 80017;
    }
    public isServerVersionGe80018(): boolean {
        return this.serverVersion >= 80018;
    }
    public isServerVersionGe80019(): boolean {
        return this.serverVersion >= 80019;
    }
    public isServerVersionGe80024(): boolean {
        return this.serverVersion >= 80024;
    }
    public isServerVersionGe80025(): boolean {
        return this.serverVersion >= 80025;
    }
    public isServerVersionGe80027(): boolean {
        return this.serverVersion >= 80027;
    }
    public isServerVersionGe80031(): boolean {
        return this.serverVersion >= 80031;
    }
    public isServerVersionGe80032(): boolean {
        return this.serverVersion >= 80032;
    }
    public isServerVersionGe80100(): boolean {
        return this.serverVersion >= 80100;
    }
    public isServerVersionGe80200(): boolean {
        return this.serverVersion >= 80200;
    }
    public isServerVersionLt80011(): boolean {
        return this.serverVersion < 80011;
    }
    public isServerVersionLt80012(): boolean {
        return this.serverVersion < 80012;
    }
    public isServerVersionLt80014(): boolean {
        return this.serverVersion < 80014;
    }
    public isServerVersionLt80016(): boolean {
        return this.serverVersion < 80016;
    }
    public isServerVersionLt80017(): boolean {
        return this.serverVersion < 80017;
    }
    public isServerVersionLt80024(): boolean {
        return this.serverVersion < 80024;
    }
    public isServerVersionLt80025(): boolean {
        return this.serverVersion < 80025;
    }
}
