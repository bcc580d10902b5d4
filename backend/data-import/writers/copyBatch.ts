// Rows as PostgreSQL's COPY reads them: a line for each, tabs between the values.
import type { CanonicalType } from "../../cross-engine/canonicalType.ts";
import type { Row } from "./rowWriter.ts";

const escapes: Record<string, string> = { "\\": "\\\\", "\t": "\\t", "\n": "\\n", "\r": "\\r" };
const escaped: Record<string, string> = { t: "\t", n: "\n", r: "\r" };
const special = /[\\\t\n\r]/;
const allSpecial = /[\\\t\n\r]/g;
const lineEnd = 10;

export interface CopyColumn {
    /** Its number in the rows. */
    at: number;
    /** Bytes come as pairs of hexadecimal digits. */
    isBytes: boolean;
    isPlain: boolean;
}

const plainKinds = new Set<CanonicalType["kind"]>(["boolean", "integer", "decimal", "float", "date", "time", "timestamp", "uuid"]);

/** Whether a type's values have none of the signs that mean something to COPY. */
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

/** Finds rows and values again in what has been written, since only refused rows are asked for. */
export class CopyBatch {
    readonly count: number;
    private readonly parts: readonly Buffer[];
    private bytes: Buffer | undefined;
    /** Where each row begins, and behind the last one the end. */
    private readonly starts = [0];
    private readonly columns = new Map<number, readonly string[]>();

    constructor(parts: readonly Buffer[], count: number) {
        this.parts = parts;
        this.count = count;
    }

    /** The rows from one to before another. */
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

    /** The values of one column, row by row. */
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

    /** The first row from one on that has a value; undefined where it is written in another way. */
    rowWith(column: number, value: string, from: number): number | undefined {
        const row = this.textsOf(column).indexOf(copied(value, false), from);
        return row < 0 ? undefined : row;
    }
}
