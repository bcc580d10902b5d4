/** How a value is written. */
export const written = {
    /** No value, or JSON's null. */
    nothing: 0,
    plain: 1,
    /** Between quotes, so that it is a text even if it looks like a number. */
    quoted: 2,
    /** Between quotes, with some that are doubled or closed before the value's end. */
    doubled: 3,
    /** A JSON text with escapes. */
    escaped: 4,
    /** A JSON object or array. */
    nested: 5,
} as const;

/**
 * The row that a reader has just found, as places in a text: a file has far more values than anybody needs as texts of their own.
 * The reader uses it again for the next row.
 */
export class FileRow {
    text = "";
    /** Where in the file it begins, from 1: a line, an object's number, a sheet's row. */
    line = 0;
    /** How many values it has. */
    count = 0;
    from = new Int32Array(64);
    /** Doesn't count. */
    to = new Int32Array(64);
    how = new Uint8Array(64);

    set(column: number, from: number, to: number, how: number): void {
        if (column >= this.from.length) {
            this.grow(column);
        }
        this.from[column] = from;
        this.to[column] = to;
        this.how[column] = how;
    }

    /** The value as a text; null where there is none. */
    value(column: number): string | null {
        if (column >= this.count) {
            return null;
        }
        const text = this.text.slice(this.from[column], this.to[column]);
        switch (this.how[column]) {
            case written.nothing:
                return null;
            case written.doubled:
                return withoutQuotes(text);
            case written.escaped:
                return withoutEscapes(text);
            default:
                return text;
        }
    }

    private grow(column: number): void {
        const { from, to, how } = this;
        const size = Math.max(column + 1, from.length * 2);
        (this.from = new Int32Array(size)).set(from);
        (this.to = new Int32Array(size)).set(to);
        (this.how = new Uint8Array(size)).set(how);
    }
}

/** The text that a JSON text stands for. */
export function withoutEscapes(text: string): string {
    try {
        return JSON.parse(`"${text}"`) as string;
    } catch {
        // Some programs don't escape the ends of lines and the like.
        const escaped = text.replaceAll(/\p{Cc}/gu, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`);
        return JSON.parse(`"${escaped}"`) as string;
    }
}

/** Of two quotes one is left. Anything after the closing one belongs to the value, too. */
function withoutQuotes(text: string): string {
    let close = text.indexOf('"');
    while (close >= 0 && text[close + 1] === '"') {
        close = text.indexOf('"', close + 2);
    }
    const inside = close < 0 ? text : text.slice(0, close);
    return inside.replaceAll('""', '"') + (close < 0 ? "" : text.slice(close + 1));
}

/** A piece of a file that can't be read as a row. */
export interface BrokenRow {
    line: number;
    value: string;
    why: string;
}

/** Gets what a reader finds, in its order. */
export interface RowTaker {
    row(row: FileRow): void;
    broken(row: BrokenRow): void;
}

/** Reads a file's text, which comes in pieces. */
export interface RowReader {
    write(piece: string): void;
    end(): void;
}
