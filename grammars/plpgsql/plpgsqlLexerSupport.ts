import { Lexer, Token } from "antlr4ng";
import { NestedCommentLexer } from "../common/nestedCommentLexer.ts";
import { PlPgSqlLexer } from "./generated/PlPgSqlLexer.ts";

/** psql commands that send or discard the statement before them. */
const endsStatement = /^(?:g|gx|gdesc|gexec|gset|crosstabview|watch|r|reset)(?![^\s(])/;
/** The word JSON after spaces and comments. */
const thenJson = /^(?:\s|--.*\n|\/\*(?:[^*]|\*(?!\/))*\*\/)*json(?![\w$\P{ASCII}])/iu;
/** The settings whose value is a level such as `warning`, a word that is never a name. Every dump begins with one. */
const levelSetting = /_min_(?:messages|error_statement)"?\s*(?:=|\sTO\s)\s*$/i;
/** How many characters around a token are searched for these patterns. */
const reach = 200;

const [quote, lineFeed, minus, star] = Array.from("'\n-*", (character) => character.charCodeAt(0));

const isBreak = (type: number): boolean => type === PlPgSqlLexer.Newline || type === PlPgSqlLexer.BlockComment;

/** The conditions of the PostgreSQL grammar on the current characters, and the tokens whose type depends on earlier ones. */
export abstract class PlPgSqlLexerSupport extends NestedCommentLexer {
    /** The delimiters of the open dollar quotes. */
    private tags: string[] = [];
    /** The types of the statement's tokens so far, line ends and block comments among them. */
    private statement: number[] = [];
    /** Whether the rows of a COPY begin on the next line. */
    private rowsFollow = false;

    public override reset(seekBack?: boolean): void {
        super.reset(seekBack);
        this.tags = [];
        this.statement = [];
        this.rowsFollow = false;
    }

    /** Operators look for comments. In the other modes, conditions depend on more. */
    public override viewOfConditions(index: number): string | undefined {
        const next = this.inputStream.LA(index + 2 - this.inputStream.index);
        return this.mode !== Lexer.DEFAULT_MODE ? undefined : next === minus ? "-" : next === star ? "*" : "";
    }

    public CheckLaMinus(): boolean {
        return !this.isNext("-");
    }

    public CheckLaStar(): boolean {
        return !this.isNext("*");
    }

    public IsSemiColon(): boolean {
        return this.isNext(";");
    }

    public HandleLessLessGreaterGreater(): void {
        const { text } = this;
        if (text === "<<") {
            this.type = PlPgSqlLexer.LESS_LESS;
        } else if (text === ">>") {
            this.type = PlPgSqlLexer.GREATER_GREATER;
        }
    }

    /** The server treats every character beyond ASCII as a letter. A space among them is a mistake, so it is reported. */
    public CharIsLetter(): boolean {
        return !/\s/.test(String.fromCodePoint(this.inputStream.LA(-1)));
    }

    /** The same for characters beyond the basic plane. The runtime returns them as one code point. */
    public CheckIfUtf32Letter(): boolean {
        return this.CharIsLetter();
    }

    public PushTag(): void {
        this.tags.push(this.text);
    }

    public IsTag(): boolean {
        return this.text === this.tags.at(-1);
    }

    public PopTag(): void {
        this.tags.pop();
    }

    /** Leaves the two dots to the next token. */
    public HandleNumericFail(): void {
        this.inputStream.seek(this.inputStream.index - 2);
        this.column -= 2;
        this.type = PlPgSqlLexer.Integral;
    }

    /** A place for a breakpoint. */
    public UnterminatedBlockCommentDebugAssert(): void {
        // Nothing to do here, since the parser reports the token.
    }

    public override emit(): Token {
        switch (this.type) {
            case PlPgSqlLexer.FORMAT:
                if (this.isBehindValue() && this.isBeforeJson()) {
                    this.type = PlPgSqlLexer.FORMAT_LA;
                }
                break;
            case PlPgSqlLexer.DEBUG:
            case PlPgSqlLexer.INFO:
            case PlPgSqlLexer.NOTICE:
            case PlPgSqlLexer.WARNING:
                if (levelSetting.test(this.textBefore())) {
                    this.type = PlPgSqlLexer.Identifier;
                }
                break;
            case PlPgSqlLexer.StringConstant:
            case PlPgSqlLexer.EscapeStringConstant:
                // The server joins strings on successive lines, so the first one represents them all.
                if (this.isInLineAfterString()) {
                    this.channel = Lexer.HIDDEN;
                }
                break;
            case PlPgSqlLexer.MetaCommand:
                this.judgeMetaCommand();
                break;
            case PlPgSqlLexer.Newline:
                if (this.rowsFollow) {
                    this.rowsFollow = false;
                    this.takeRows();
                }
                break;
            default:
        }
        let token = super.emit();
        if (token.type === PlPgSqlLexer.BlockComment && this.isOpenComment(token.text!)) {
            token = this.emitOpenComment();
        }
        this.remember(token.type);
        return token;
    }

    private remember(type: number): void {
        if (type === PlPgSqlLexer.SEMI) {
            this.rowsFollow =
                this.statement[0] === PlPgSqlLexer.COPY
                && this.statement.some((word, index) => word === PlPgSqlLexer.STDIN && this.statement[index - 1] === PlPgSqlLexer.FROM);
            this.statement = [];
        } else if (type !== PlPgSqlLexer.Whitespace && type !== PlPgSqlLexer.LineComment && (this.statement.length > 0 || !isBreak(type))) {
            this.statement.push(type);
        }
    }

    private isNext(character: string): boolean {
        return this.inputStream.LA(1) === character.charCodeAt(0);
    }

    /** Whether a value or a type can end here. If not, FORMAT is a name: `EXPLAIN (FORMAT JSON)`. */
    private isBehindValue(): boolean {
        const last = this.statement.findLast((type) => !isBreak(type)) ?? PlPgSqlLexer.SEMI;
        switch (last) {
            case PlPgSqlLexer.CLOSE_PAREN:
            case PlPgSqlLexer.CLOSE_BRACKET:
            case PlPgSqlLexer.PARAM:
            case PlPgSqlLexer.NULL_P:
            case PlPgSqlLexer.TRUE_P:
            case PlPgSqlLexer.FALSE_P:
            case PlPgSqlLexer.CURRENT_CATALOG:
            case PlPgSqlLexer.CURRENT_DATE:
            case PlPgSqlLexer.CURRENT_ROLE:
            case PlPgSqlLexer.CURRENT_SCHEMA:
            case PlPgSqlLexer.CURRENT_TIME:
            case PlPgSqlLexer.CURRENT_TIMESTAMP:
            case PlPgSqlLexer.CURRENT_USER:
            case PlPgSqlLexer.LOCALTIME:
            case PlPgSqlLexer.LOCALTIMESTAMP:
            case PlPgSqlLexer.SESSION_USER:
            case PlPgSqlLexer.USER:
                return true;
            case PlPgSqlLexer.UPDATE:
                return false;
            default:
                // The words from ALL to VERBOSE can't be names of columns.
                return last >= PlPgSqlLexer.JSON && (last < PlPgSqlLexer.ALL || last > PlPgSqlLexer.VERBOSE);
        }
    }

    private textBefore(): string {
        const end = this.tokenStartCharIndex;
        return this.inputStream.getTextFromRange(Math.max(end - reach, 0), end - 1);
    }

    private isBeforeJson(): boolean {
        const { index } = this.inputStream;
        return thenJson.test(this.inputStream.getTextFromRange(index, index + reach));
    }

    /** Whether this is a string without a prefix that follows another string after a line end, with no block comment between them. */
    private isInLineAfterString(): boolean {
        if (
            this.statement.at(-1) !== PlPgSqlLexer.Newline
            || this.inputStream.LA(this.tokenStartCharIndex - this.inputStream.index) !== quote
        ) {
            return false;
        }
        switch (this.statement.findLast((type) => type !== PlPgSqlLexer.Newline)) {
            case PlPgSqlLexer.StringConstant:
            case PlPgSqlLexer.EscapeStringConstant:
            case PlPgSqlLexer.UnicodeEscapeStringConstant:
            case PlPgSqlLexer.BinaryStringConstant:
            case PlPgSqlLexer.HexadecimalStringConstant:
                return true;
            default:
                return false;
        }
    }

    private judgeMetaCommand(): void {
        // The text without its backslash, which was matched separately.
        const { text } = this;
        if (endsStatement.test(text)) {
            this.type = PlPgSqlLexer.SEMI;
            this.channel = Lexer.DEFAULT_TOKEN_CHANNEL;
        } else if (!/^[a-z!?.\\]/i.test(text)) {
            this.type = PlPgSqlLexer.ErrorCharacter;
            this.channel = Lexer.DEFAULT_TOKEN_CHANNEL;
        }
    }

    /**
     * Takes the rows after `COPY ... FROM STDIN;` together with the line end. They end with the line `\\.`; without it there are no rows.
     */
    private takeRows(): void {
        const { inputStream: input, line, column } = this;
        const { index } = input;
        while (input.LA(1) !== Token.EOF) {
            const begin = input.index;
            while (input.LA(1) !== Token.EOF && input.LA(1) !== lineFeed) {
                this.interpreter.consume(input);
            }
            if (input.index - begin <= 3 && input.getTextFromRange(begin, input.index - 1).trimEnd() === "\\.") {
                return;
            }
            if (input.LA(1) === lineFeed) {
                this.interpreter.consume(input);
            }
        }
        input.seek(index);
        this.line = line;
        this.column = column;
    }

    /** A comment that contains the start of another but ends at the first closing mark isn't closed itself. */
    private isOpenComment(comment: string): boolean {
        return comment.includes("/*", 2) && comment.indexOf("*/", 2) === comment.length - 2;
    }

    /** Takes the rest of the text, so that the parser reports it. */
    private emitOpenComment(): Token {
        while (this.inputStream.LA(1) !== Token.EOF) {
            this.interpreter.consume(this.inputStream);
        }
        this.type = PlPgSqlLexer.UnterminatedBlockComment;
        this.channel = Lexer.DEFAULT_TOKEN_CHANNEL;
        return super.emit();
    }
}
