import { Lexer, Token, type CharStream } from "antlr4ng";
import { ScriptLexer } from "./scriptLexer.ts";

const slash = "/".charCodeAt(0);
const star = "*".charCodeAt(0);

/**
 * For dialects whose comments nest. The grammar's rule ends a comment at the first closing mark, and this reads on
 * to the one that belongs to it. A recursive rule could do so alone, but the runtime would keep something for every
 * depth that it ever met, and a hundred open comments would take it a second, a thousand all memory.
 */
export abstract class NestedCommentLexer extends ScriptLexer {
    /** The text in which a comment never ended. There the first closing mark is the end of every later comment too. */
    private unended: CharStream | undefined;

    public override emit(): Token {
        const input = this.inputStream;
        if (this.channel === Lexer.HIDDEN && input.LA(this.tokenStartCharIndex - input.index) === slash && input !== this.unended) {
            const inner = input.getTextFromRange(this.tokenStartCharIndex + 2, input.index - 3);
            this.readToDepth(inner.split("/*").length - 1);
        }
        return super.emit();
    }

    private readToDepth(open: number): void {
        const input = this.inputStream;
        const { line, column } = this;
        const end = input.index;
        const pass = (first: number, second: number): boolean => {
            const found = input.LA(1) === first && input.LA(2) === second;
            if (found) {
                this.interpreter.consume(input);
            }
            return found;
        };
        for (let depth = open; depth > 0; this.interpreter.consume(input)) {
            if (input.LA(1) === Token.EOF) {
                this.unended = input;
                input.seek(end);
                this.line = line;
                this.column = column;
                return;
            }
            depth += pass(slash, star) ? 1 : pass(star, slash) ? -1 : 0;
        }
    }
}
