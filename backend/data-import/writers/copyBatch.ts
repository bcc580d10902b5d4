// Rows in the format of PostgreSQL's COPY: one per line, with tabs between the values.
import type { CanonicalType } from "../../cross-engine/canonicalType.ts";
import type { Row } from "./rowWriter.ts";

const escapes: Record<string, string> = { "\\": "\\\\", "\t": "\\t", "\n": "\\n", "\r": "\\r" };
const escaped: Record<string, string> = { t: "\t", n: "\n", r: "\r" };
const special = /[\\\t\n\r]/;
const allSpecial = /[\\\t\n\r]/g;
const lineEnd = 10;

export interface CopyColumn {
    /** The column's position in the rows. */
    at: number;
    /** Whether the values are bytes, which arrive as pairs of hexadecimal digits. */
    isBytes: boolean;
    isPlain: boolean;
}

const plainKinds = new Set<CanonicalType["kind"]>(["boolean", "integer", "decimal", "float", "date", "time", "timestamp", "uuid"]);

/** Whether values of this type never contain characters that are special to COPY. */
export const isPlain = ({ kind }: CanonicalType): boolean => plainKinds.has(kind);

function copied(value: string, isBytes: boolean): string {
    if (isBytes) {
        return `\\\\x${value}`;
    }
    return special.test(value) ? value.replaceAll(allSpecial, (sign) => escapes[sign]!) : value;
}

export function copiedRows(rows: readonly Row[], columns: readonly CopyColumn[]): Buffer {
    let text = "";
    for (const row of rows) {
        for (let place = 0; place < columns.length; place++) {
            const { at, isPlain, isBytes } = columns[place]!;
            const value = row[at]!;
            if (place > 0) {
                text += "\t";
            }
            text += value === null ? "\\N" : isPlain ? value : copied(value, isBytes);
        }
        text += "\n";
    }
    return Buffer.from(text);
}

/** Finds rows and values in the text that has been written. That is enough, since only refused rows are ever needed again. */
export class CopyBatch {
    readonly count: number;
    private readonly parts: readonly Buffer[];
    private bytes: Buffer | undefined;
    /** Where each row begins, followed by the end of the last one. */
    private readonly starts = [0];
    private readonly columns = new Map<number, readonly string[]>();

    constructor(parts: readonly Buffer[], count: number) {
        this.parts = parts;
        this.count = count;
    }

    /** Returns the rows from `from` up to, but not including, `to`. */
    rows(from: number, to: number): readonly Buffer[] {
        if (from === 0 && to === this.count) {
            return this.parts;
        }
        if (!this.bytes) {
            this.bytes = Buffer.concat(this.parts);
            for (let end = this.bytes.indexOf(lineEnd); end >= 0; end = this.bytes.indexOf(lineEnd, end + 1)) {
                this.starts.push(end + 1);
            }
        }
        return [this.bytes.subarray(this.starts[from], this.starts[to])];
    }

    /** Returns the values of one column, row by row. */
    private textsOf(column: number): readonly string[] {
        let texts = this.columns.get(column);
        if (!texts) {
            const lines = Buffer.concat(this.parts).toString().split("\n");
            texts = lines.map((line) => line.split("\t")[column]!);
            this.columns.set(column, texts);
        }
        return texts;
    }

    value(row: number, column: number): string | null {
        const text = this.textsOf(column)[row]!;
        return text === "\\N" ? null : text.replaceAll(/\\(.)/g, (_, sign: string) => escaped[sign] ?? sign);
    }

    /** Returns the first row after `from` that has this value, or undefined if the value is written in another way. */
    rowWith(column: number, value: string, from: number): number | undefined {
        const row = this.textsOf(column).indexOf(copied(value, false), from);
        return row < 0 ? undefined : row;
    }
}
