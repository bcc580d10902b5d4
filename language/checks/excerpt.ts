import type { Span } from "../reader/index.ts";

interface Piece {
    /** The position in the excerpt, and the part of the original that it comes from. */
    at: number;
    source: Span;
    isCopy: boolean;
}

/** After this many changes, the positions of the pieces are updated. */
const mostChanges = 100;

/** A text made of parts of another one. It can map each position back to the original. */
export class Excerpt {
    public text = "";
    private readonly original: string;
    private pieces: Piece[] = [];
    /** The changes to the original since the pieces were created. */
    private changes: { start: number; by: number }[] = [];

    public constructor(original: string) {
        this.original = original;
    }

    public copy(start: number, end: number): this {
        return end > start ? this.add(this.original.slice(start, end), { start, end }, true) : this;
    }

    /** Adds other words in place of a part of the original. */
    public write(written: string, { start, end }: Span): this {
        return this.add(written, { start, end }, false);
    }

    private add(written: string, source: Span, isCopy: boolean): this {
        this.pieces.push({ at: this.text.length, source, isCopy });
        this.text += written;
        return this;
    }

    /** Returns the same excerpt for a text whose length has changed by `by` characters, inside a part that isn't in the excerpt. */
    public changedTo(original: string, start: number, by: number): Excerpt {
        const excerpt = new Excerpt(original);
        excerpt.text = this.text;
        excerpt.pieces = this.pieces;
        excerpt.changes = [...this.changes, { start, by }];
        if (excerpt.changes.length > mostChanges) {
            excerpt.pieces = this.pieces.map((piece) => ({ ...piece, source: excerpt.moved(piece.source) }));
            excerpt.changes = [];
        }
        return excerpt;
    }

    /** Converts a part of the first original to its current place. */
    private moved(span: Span): Span {
        return this.changes.reduce(
            ({ start, end }, change) => ({
                start: start > change.start ? start + change.by : start,
                end: end > change.start ? end + change.by : end,
            }),
            span,
        );
    }

    /** Returns the part of the original that corresponds to a part of the excerpt. */
    public sourceOf({ start, end }: Span): Span {
        const first = this.pieceAt(start);
        const last = end > start ? this.pieceAt(end - 1) : first;
        if (!first || !last) {
            return { start, end };
        }
        const [one, other] = [this.moved(first.source), this.moved(last.source)];
        const from = first.isCopy ? Math.min(one.start + start - first.at, one.end) : one.start;
        const to = last.isCopy ? Math.min(other.start + end - last.at, other.end) : other.end;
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
