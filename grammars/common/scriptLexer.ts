import { Lexer, type LexerNoViableAltException } from "antlr4ng";

/**
 * What the lexers of all dialects share. The runtime gives up everything that it looked at when no token
 * fits: an opening quote that nobody closes would cost the rest of the script. Here it costs one character.
 */
export abstract class ScriptLexer extends Lexer {
    public override notifyListeners(error: LexerNoViableAltException): void {
        this.inputStream.seek(this.tokenStartCharIndex);
        this.line = this.currentTokenStartLine;
        this.column = this.currentTokenColumn;
        super.notifyListeners(error);
    }
}
