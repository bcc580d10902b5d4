import { Lexer, type CharStream, type LexerNoViableAltException, type Token, type TokenSource } from "antlr4ng";

/** The base class of all dialects' lexers. */
export abstract class ScriptLexer extends Lexer {
    private source: [TokenSource, CharStream] | undefined;

    public constructor(input: CharStream) {
        // The runtime caches its steps only for Latin text. A script in Cyrillic or Chinese would take twenty times as long.
        super(input, { minDFAEdge: 0, maxDFAEdge: 0xffff, minCodePoint: 0, maxCodePoint: 0x10ffff });
    }

    /** Returns what the grammar's conditions on a character depend on besides the character itself, or undefined if that isn't known. */
    public viewOfConditions(_index: number): string | undefined {
        return undefined;
    }

    /** All tokens of a text share one object that says where they come from. */
    public override emit(): Token {
        const { inputStream } = this;
        if (this.source?.[1] !== inputStream) {
            this.source = [this, inputStream];
        }
        const token = this.tokenFactory.create(
            this.source,
            this.type,
            undefined,
            this.channel,
            this.tokenStartCharIndex,
            inputStream.index - 1,
            this.currentTokenStartLine,
            this.currentTokenColumn,
        );
        this.emitToken(token);
        return token;
    }

    /**
     * When no token fits, the runtime skips everything that it has looked at: an unclosed quote would cost the rest of the script. Here it
     * costs one character.
     */
    public override notifyListeners(error: LexerNoViableAltException): void {
        this.inputStream.seek(this.tokenStartCharIndex);
        this.line = this.currentTokenStartLine;
        this.column = this.currentTokenColumn;
        super.notifyListeners(error);
    }
}
