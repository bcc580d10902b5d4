/** How a value is written in the file. */
export const written = {
    /** No value, or null in JSON. */
    nothing: 0,
    plain: 1,
    /** In quotes, so it is a text even if it looks like a number. */
    quoted: 2,
    /** In quotes, with doubled quotes or with something after the closing quote. */
    doubled: 3,
    /** A JSON string with escapes. */
    escaped: 4,
    /** A JSON object or array. */
    nested: 5,
    /** In quotes within quotes, so that each quote in the text is written four times. */
    doubledTwice: 6,
    /** In quotes, with quotes written as \". */
    slashed: 7,
} as const;

/**
 * The row that a reader has just found, stored as positions in a text. Most values are never needed as separate strings. The reader reuses
 * this object for the next row.
 */
export class FileRow {
    text = "";
    /** Where the row begins in the file, from 1: a line, the number of an object, or a row of a sheet. */
    line = 0;
    /** The number of values. */
    count = 0;
    from = new Int32Array(64);
    /** Exclusive. */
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

    /** Returns the value as a text, or null if there is none. */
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
            case written.doubledTwice:
                return withoutQuotes(withoutQuotes(text));
            case written.slashed:
                return text.replaceAll(/\\"|""/g, '"');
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

/** Returns the text that a JSON string stands for. */
export function withoutEscapes(text: string): string {
    try {
        return JSON.parse(`"${text}"`) as string;
    } catch {
        // Some programs don't escape line breaks and other control characters.
        const escaped = text.replaceAll(/\p{Cc}/gu, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`);
        return JSON.parse(`"${escaped}"`) as string;
    }
}

/** In "Romeo" and "Juliet", the first quote and the last one don't belong together. */
const severalQuoted = /^[^"]*[^"\s]"[\s,;:/](?:[^]*[\s,;:/])?"[^"]*"$/;

/**
 * Returns a value without its quotes, given the text after the first one. Two quotes become one. Some programs put quotes around a value
 * without doubling those in it, and others write each value as it is, even if it begins with a quote.
 */
function withoutQuotes(text: string): string {
    let close = text.indexOf('"');
    while (close >= 0 && text[close + 1] === '"') {
        close = text.indexOf('"', close + 2);
    }
    if (close >= 0 && text.slice(close + 1).trim() !== "") {
        return text.endsWith('"') && !severalQuoted.test(text) ? text.slice(0, -1).replaceAll('""', '"') : `"${text}`;
    }
    return (close < 0 ? text : text.slice(0, close)).replaceAll('""', '"');
}

/** A part of a file that can't be read as a row. */
export interface BrokenRow {
    line: number;
    value: string;
    why: string;
}

/** Receives what a reader finds, in the order of the file. */
export interface RowTaker {
    row(row: FileRow): void;
    broken(row: BrokenRow): void;
}

/** Reads the text of a file, which arrives in pieces. */
export interface RowReader {
    write(piece: string): void;
    end(): void;
}
