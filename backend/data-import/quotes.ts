import { DelimitedReader } from "./delimitedReader.ts";
import { isEmptyLine, usualWidth } from "./delimiters.ts";
import { written, type FileRow, type RowTaker } from "./fileRow.ts";

/** If a column has at least this many values and all are in quotes, the file has quotes around values. */
const sureValues = 2;
/** After this many rows, such a column settles it. */
const sureRows = 1000;
/** If quotes belong to the text and this many more rows don't fit, that settles it, too. */
const sureMisfits = 100;

/** Counts how many rows have another number of values than most. */
class Misfits implements RowTaker {
    private readonly times = new Map<number, number>();
    private brokenRows = 0;

    row(row: FileRow): void {
        if (!isEmptyLine(row)) {
            this.times.set(row.count, (this.times.get(row.count) ?? 0) + 1);
        }
    }

    broken(): void {
        this.brokenRows++;
    }

    get count(): number {
        const rows = [...this.times.values()].reduce((sum, times) => sum + times, 0);
        return rows - (this.times.get(usualWidth(this.times)) ?? 0) + this.brokenRows;
    }
}

/** Lines that are one row if quotes enclose values, and several if they don't. */
export interface JoinedLines {
    from: number;
    to: number;
}

/**
 * Finds out whether quotes enclose values, as in `"Smith, Ann"`, or belong to the text, as in `"Big" Joe`. They belong to it if the lines fit
 * at least as well that way.
 */
export class QuoteLook implements RowTaker {
    private readonly enclosing = new Misfits();
    private readonly plain = new Misfits();
    private readonly readers: DelimitedReader[];
    private readonly delimiter: string;
    private rows = 0;
    /** The number of values with and without quotes around them, by column. */
    private readonly enclosed: number[] = [];
    private readonly bare: number[] = [];
    /** Whether there is an empty text or a doubled quote. Only a program that encloses values writes these. */
    private isProven = false;
    /** Whether a value contains a delimiter. */
    private hasDelimiter = false;
    /** Whether there are quotes that enclose nothing. */
    private hasLoose = false;
    /** The first value with a line break. */
    private joined: JoinedLines | undefined;

    constructor(delimiter: string) {
        this.delimiter = delimiter;
        this.readers = [new DelimitedReader(delimiter, this), new DelimitedReader(delimiter, this.plain, { areQuotesText: true })];
    }

    write(text: string): void {
        this.readers.forEach((reader) => reader.write(text));
    }

    end(): void {
        this.readers.forEach((reader) => reader.end());
    }

    row(row: FileRow): void {
        this.enclosing.row(row);
        this.rows++;
        for (let column = 0; column < row.count; column++) {
            if (row.how[column] !== written.nothing) {
                this.add(row, column);
            }
        }
    }

    broken(): void {
        this.enclosing.broken();
        this.hasLoose = true;
    }

    private add(row: FileRow, column: number): void {
        const text = row.text.slice(row.from[column], row.to[column]);
        const isPlain = row.how[column] === written.plain;
        const isLoose = isPlain ? text.includes('"') && !text.startsWith("=") : row.value(column) === `"${text}`;
        const isBare = isPlain || isLoose;
        this.hasLoose ||= isLoose;
        const lineEnds = isBare ? 0 : (text.match(/\r\n?|\n/g)?.length ?? 0);
        if (lineEnds > 0) {
            this.joined ??= { from: row.line, to: row.line + lineEnds };
            return;
        }
        // The first line may have names.
        if (this.rows > 1) {
            const counts = isBare ? this.bare : this.enclosed;
            counts[column] = (counts[column] ?? 0) + 1;
        }
        this.isProven ||= !isBare && (text === "" || text.includes('""'));
        this.hasDelimiter ||= !isBare && text.includes(this.delimiter);
    }

    private get hasEnclosedColumn(): boolean {
        return this.enclosed.some((count, column) => !this.bare[column] && count >= sureValues);
    }

    /** How many more rows don't fit if quotes belong to the text. */
    private get moreMisfits(): number {
        return this.plain.count - this.enclosing.count;
    }

    /** Whether the rest of the file can't change the answer. */
    get isSure(): boolean {
        return this.isProven || this.moreMisfits > sureMisfits || (this.rows > sureRows && this.hasEnclosedColumn);
    }

    /** Whether quotes belong to the text, or the first lines that only the user can interpret. */
    get areText(): boolean | JoinedLines {
        const { moreMisfits } = this;
        if (this.isProven || this.hasEnclosedColumn || moreMisfits > 0 || (moreMisfits === 0 && this.hasDelimiter)) {
            return false;
        }
        return this.hasLoose || (this.joined ?? false);
    }
}
