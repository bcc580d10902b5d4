import type { Span } from "../reader/index.ts";

interface Piece {
    /** Where it stands in the excerpt, and what it was made of in the original. */
    at: number;
    source: Span;
    isCopy: boolean;
}

/** So many are remembered before the pieces are put right. */
const mostChanges = 100;

/** A text made of parts of another one. It knows where each place came from. */
export class Excerpt {
    public text = "";
    private readonly original: string;
    private pieces: Piece[] = [];
    /** Of the original, since the pieces were cut. */
    private changes: { start: number; by: number }[] = [];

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
        excerpt.pieces = this.pieces;
        excerpt.changes = [...this.changes, { start, by }];
        if (excerpt.changes.length > mostChanges) {
            excerpt.pieces = this.pieces.map((piece) => ({ ...piece, source: excerpt.moved(piece.source) }));
            excerpt.changes = [];
        }
        return excerpt;
    }

    /** Where a stretch of the first original is in the present one. */
    private moved(span: Span): Span {
        return this.changes.reduce(
            ({ start, end }, change) => ({
                start: start > change.start ? start + change.by : start,
                end: end > change.start ? end + change.by : end,
            }),
            span,
        );
    }

    /** The stretch of the original that a stretch of the excerpt stands for. */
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
