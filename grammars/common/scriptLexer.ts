import { Lexer, type CharStream, type LexerNoViableAltException, type Token, type TokenSource } from "antlr4ng";

/** What the lexers of all dialects share. */
export abstract class ScriptLexer extends Lexer {
    private source: [TokenSource, CharStream] | undefined;

    public constructor(input: CharStream) {
        // The runtime remembers its steps for Latin text only. A script in Cyrillic or Chinese would take twenty times as long.
        super(input, { minDFAEdge: 0, maxDFAEdge: 0xffff, minCodePoint: 0, maxCodePoint: 0x10ffff });
    }

    /** All tokens of a text share one note of where they come from. */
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
     * The runtime gives up everything that it looked at when no token fits: an opening quote that nobody closes
     * would cost the rest of the script. Here it costs one character.
     */
    public override notifyListeners(error: LexerNoViableAltException): void {
        this.inputStream.seek(this.tokenStartCharIndex);
        this.line = this.currentTokenStartLine;
        this.column = this.currentTokenColumn;
        super.notifyListeners(error);
    }
}
