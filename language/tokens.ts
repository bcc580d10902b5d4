/** What a part of a script can be. Signs count as names. */
export const tokenKinds = ["keyword", "name", "variable", "function", "string", "number", "comment"] as const;

export type TokenKind = (typeof tokenKinds)[number];

/** Makes a list of tokens, each as its row, column, length and kind. One over several lines gives a token for each. */
export class TokenWriter {
    readonly #tokens: number[] = [];
    readonly #text: string;
    readonly #rows: { first: number; last: number };
    #index: number;
    #row: number;
    #column = 0;

    /** Begins at the beginning of a row; what isn't on the wanted rows is left out. */
    public constructor(text: string, rowStart: number, row: number, rows: { first: number; last: number }) {
        this.#text = text;
        this.#index = rowStart;
        this.#row = row;
        this.#rows = rows;
    }

    /** Says what the text is from the last token to the given offset. */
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
