import type { Span } from "../reader/index.ts";

interface Piece {
    /** Where it stands in the excerpt, and what it was made of in the original. */
    at: number;
    source: Span;
    isCopy: boolean;
}

/** A text made of parts of another one. It knows where each place came from. */
export class Excerpt {
    public text = "";
    private readonly original: string;
    private pieces: Piece[] = [];

    public constructor(original: string) {
        this.original = original;
    }

    public copy(start: number, end: number): this {
        return end > start ? this.add(this.original.slice(start, end), { start, end }, true) : this;
    }

    /** Puts other words in the place of a stretch. */
    public write(written: string, { start, end }: Span): this {
        return this.add(written, { start, end }, false);
    }

    private add(written: string, source: Span, isCopy: boolean): this {
        this.pieces.push({ at: this.text.length, source, isCopy });
        this.text += written;
        return this;
    }

    /** The same excerpt of a text that has changed by so many characters within a stretch which was left out. */
    public changedTo(original: string, start: number, by: number): Excerpt {
        const excerpt = new Excerpt(original);
        excerpt.text = this.text;
        excerpt.pieces = this.pieces.map((piece) => {
            const { source } = piece;
            return source.end <= start
                ? piece
                : { ...piece, source: { start: source.start > start ? source.start + by : source.start, end: source.end + by } };
        });
        return excerpt;
    }

    /** The stretch of the original that a stretch of the excerpt stands for. */
    public sourceOf({ start, end }: Span): Span {
        const first = this.pieceAt(start);
        const last = end > start ? this.pieceAt(end - 1) : first;
        if (!first || !last) {
            return { start, end };
        }
        const from = first.isCopy ? Math.min(first.source.start + start - first.at, first.source.end) : first.source.start;
        const to = last.isCopy ? Math.min(last.source.start + end - last.at, last.source.end) : last.source.end;
        return { start: from, end: end > start ? Math.max(from, to) : from };
    }

    private pieceAt(place: number): Piece | undefined {
        let low = 0;
        let high = this.pieces.length;
        while (high - low > 1) {
            const middle = (low + high) >> 1;
            if (this.pieces[middle]!.at <= place) {
                low = middle;
            } else {
                high = middle;
            }
        }
        return this.pieces[low];
    }
}
