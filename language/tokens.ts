/** The kinds of tokens in a script. Operators count as names. */
export const tokenKinds = ["keyword", "name", "variable", "function", "string", "number", "comment"] as const;

export type TokenKind = (typeof tokenKinds)[number];

/** Builds a list of tokens, each with its row, column, length and kind. A token that spans several lines becomes one per line. */
export class TokenWriter {
    readonly #tokens: number[] = [];
    readonly #text: string;
    readonly #rows: { first: number; last: number };
    #index: number;
    #row: number;
    #column = 0;

    /** Starts at the beginning of a row. Tokens outside the wanted rows are left out. */
    public constructor(text: string, rowStart: number, row: number, rows: { first: number; last: number }) {
        this.#text = text;
        this.#index = rowStart;
        this.#row = row;
        this.#rows = rows;
    }

    /** Assigns a kind to the text between the last token and the given offset. */
    public writeUpTo(end: number, kind: TokenKind): void {
        for (const [index, line] of this.#text.slice(this.#index, end).split("\n").entries()) {
            if (index > 0) {
                this.#row++;
                this.#column = 0;
            }
            if (this.#row >= this.#rows.first && this.#row <= this.#rows.last && line.trim() !== "") {
                this.#tokens.push(this.#row, this.#column, line.trimEnd().length, tokenKinds.indexOf(kind));
            }
            this.#column += line.length;
        }
        this.#index = Math.max(this.#index, end);
    }

    public tokens(): Uint32Array {
        return Uint32Array.from(this.#tokens);
    }
}
