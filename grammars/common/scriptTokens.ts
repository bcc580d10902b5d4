import { CommonTokenStream, ListTokenSource, Token, type TokenSource, type TokenStream } from "antlr4ng";

/** All tokens of a text, with links from each to its visible neighbours. */
export class ScriptTokens extends CommonTokenStream {
    public readonly types: Int32Array;
    /** The index of the next visible token, by token. */
    private readonly after: Int32Array;
    /** The index of the previous visible token, or -1, by token. */
    private readonly before: Int32Array;
    /** The index of the closing bracket, by opening bracket. */
    private brackets: Map<number, number> | undefined;

    public constructor(source: TokenSource) {
        super(source);
        this.fill();
        const { tokens } = this;
        const count = tokens.length;
        this.types = new Int32Array(count);
        this.after = new Int32Array(count).fill(count - 1);
        this.before = new Int32Array(count);
        let last = -1;
        for (let index = 0; index < count; index += 1) {
            const { type, channel } = tokens[index]!;
            this.types[index] = type;
            this.before[index] = last;
            if (channel === Token.DEFAULT_CHANNEL) {
                this.after.fill(index, Math.max(last, 0), index);
                last = index;
            }
        }
    }

    /** Returns a stream with the tokens of another, or the same stream if it is one already. */
    public static of(stream: TokenStream): ScriptTokens {
        if (stream instanceof ScriptTokens) {
            return stream;
        }
        const list = Array.from({ length: stream.size }, (_, index) => stream.get(index));
        return new ScriptTokens(list.length > 0 ? new ListTokenSource(list) : stream.tokenSource);
    }

    public next(): Token {
        return this.tokens[this.p]!;
    }

    public nextType(): number {
        return this.types[this.p]!;
    }

    /** The visible token before the next one. */
    public last(): Token | null {
        const index = this.before[this.p]!;
        return index < 0 ? null : this.tokens[index]!;
    }

    /** Moves past the next token. */
    public pass(): void {
        this.p = this.after[this.p]!;
    }

    /** The index of the next visible token after the given index. */
    public behind(index: number): number {
        return this.after[index]!;
    }

    /**
     * The index of the bracket that closes the one at the given index, if it is closed. The first call matches the brackets of the complete
     * text.
     */
    public closingOf(index: number, closingType: number): number | undefined {
        if (!this.brackets) {
            this.brackets = new Map();
            const { type: openingType } = this.tokens[index]!;
            const open: number[] = [];
            for (const { type, tokenIndex } of this.tokens) {
                if (type === openingType) {
                    open.push(tokenIndex);
                } else if (type === closingType && open.length > 0) {
                    this.brackets.set(open.pop()!, tokenIndex);
                }
            }
        }
        return this.brackets.get(index);
    }
}
