import { Lexer, Token, type CharStream } from "antlr4ng";
import { ScriptLexer } from "./scriptLexer.ts";

const slash = "/".charCodeAt(0);

/**
 * For dialects whose comments nest. The grammar's rule ends a comment at the first closing mark, and this class reads on to the matching
 * one. A recursive rule could do it alone, but the runtime would cache something for every depth it ever saw: a hundred open comments would
 * take a second, a thousand would use up the memory.
 */
export abstract class NestedCommentLexer extends ScriptLexer {
    /** The text in which a comment never ended. In the rest of it, every comment ends at its first closing mark. */
    private unended: CharStream | undefined;

    public override emit(): Token {
        const input = this.inputStream;
        const isComment = this.channel === Lexer.HIDDEN && input.LA(this.tokenStartCharIndex - input.index) === slash;
        if (isComment && input !== this.unended && this.text.includes("/*", 2)) {
            this.readWholeComment();
        }
        return super.emit();
    }

    private readWholeComment(): void {
        const input = this.inputStream;
        const { line, column } = this;
        const end = input.index;
        input.seek(this.tokenStartCharIndex);
        this.line = this.currentTokenStartLine;
        this.column = this.currentTokenColumn;
        let depth = 0;
        do {
            const pair = String.fromCodePoint(Math.max(input.LA(1), 0), Math.max(input.LA(2), 0));
            if (pair === "/*" || pair === "*/") {
                depth += pair === "/*" ? 1 : -1;
                this.interpreter.consume(input);
            } else if (input.LA(1) === Token.EOF) {
                this.unended = input;
                input.seek(end);
                this.line = line;
                this.column = column;
                return;
            }
            this.interpreter.consume(input);
        } while (depth > 0);
    }
}
