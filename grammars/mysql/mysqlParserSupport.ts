import type { ParserATNSimulator, TokenStream } from "antlr4ng";
import { ScriptParser, type ScriptGrammar } from "../common/scriptParser.ts";
import { MySQLLexer } from "./generated/MySQLLexer.ts";
import { settledNetwork } from "./settledNetwork.ts";

/** Keywords have no text of their own in the vocabulary, since they are spelled in any letter case. */
const keywords = MySQLLexer.symbolicNames.flatMap((name, type) =>
    name?.endsWith("_SYMBOL") && !MySQLLexer.literalNames[type] ? [[name, name.replace("_SYMBOL", "")]] : []);

const grammar: ScriptGrammar = {
    statement: "simpleStatement",
    name: "identifier",
    separators: [MySQLLexer.SEMICOLON_SYMBOL],
    words: {
        query: "a statement",
        simpleStatement: "a statement",
        expr: "an expression",
        textOrIdentifier: "a name",
        identifier: "a name",
        labelIdentifier: "a name",
        roleIdentifier: "a name",
        pureIdentifier: "a name",
        dataType: "a type",
        textStringLiteral: "a string",
        numLiteral: "a number",
        int64Literal: "a number",
        ...Object.fromEntries(keywords),
    },
};

/** The questions that the MySQL grammar asks. The server's settings answer them all, so each has one answer for a whole text. */
export abstract class MySQLParserSupport extends ScriptParser {
    private readonly serverVersion: number;
    private readonly sqlModes: ReadonlySet<string>;

    /** Takes the settings of the lexer that reads the text. */
    public constructor(input: TokenStream) {
        super(input, grammar);
        const { serverVersion, sqlModes } = input.tokenSource as MySQLLexer;
        this.serverVersion = serverVersion;
        this.sqlModes = sqlModes;
        // Predictions follow the network that these settings leave of the grammar.
        const predictWith = Object.getOwnPropertyDescriptor(this, "interpreter")!.set!;
        Object.defineProperty(this, "interpreter", {
            configurable: true,
            set: ({ atn, sharedContextCache }: ParserATNSimulator) => {
                predictWith({ ...settledNetwork(this, atn), sharedContextCache });
            },
        });
    }

    /** The body of a routine in another language is a text: `AS $$ ... $$`. */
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

    public isServerVersionGe80004(): boolean { return this.serverVersion >= 80004; }
    public isServerVersionGe80011(): boolean { return this.serverVersion >= 80011; }
    public isServerVersionGe80013(): boolean { return this.serverVersion >= 80013; }
    public isServerVersionGe80014(): boolean { return this.serverVersion >= 80014; }
    public isServerVersionGe80016(): boolean { return this.serverVersion >= 80016; }
    public isServerVersionGe80017(): boolean { return this.serverVersion >= 80017; }
    public isServerVersionGe80018(): boolean { return this.serverVersion >= 80018; }
    public isServerVersionGe80019(): boolean { return this.serverVersion >= 80019; }
    public isServerVersionGe80024(): boolean { return this.serverVersion >= 80024; }
    public isServerVersionGe80025(): boolean { return this.serverVersion >= 80025; }
    public isServerVersionGe80027(): boolean { return this.serverVersion >= 80027; }
    public isServerVersionGe80031(): boolean { return this.serverVersion >= 80031; }
    public isServerVersionGe80032(): boolean { return this.serverVersion >= 80032; }
    public isServerVersionGe80100(): boolean { return this.serverVersion >= 80100; }
    public isServerVersionGe80200(): boolean { return this.serverVersion >= 80200; }
    public isServerVersionLt80011(): boolean { return this.serverVersion < 80011; }
    public isServerVersionLt80012(): boolean { return this.serverVersion < 80012; }
    public isServerVersionLt80014(): boolean { return this.serverVersion < 80014; }
    public isServerVersionLt80016(): boolean { return this.serverVersion < 80016; }
    public isServerVersionLt80017(): boolean { return this.serverVersion < 80017; }
    public isServerVersionLt80024(): boolean { return this.serverVersion < 80024; }
    public isServerVersionLt80025(): boolean { return this.serverVersion < 80025; }
}
