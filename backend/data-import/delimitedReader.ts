import type { FileForm } from "./importTypes.ts";
import { FileRow, written, type RowReader, type RowTaker } from "./fileRow.ts";

const lineFeed = 10;
const carriageReturn = 13;
const blank = 32;
const quote = 34;
const equalsSign = 61;
const backslash = 92;

/** If a quote isn't closed within this many UTF-16 units, only its own line is lost, not everything after it. */
const longestQuoted = 1 << 24;

type Layout = Partial<Pick<Extract<FileForm, { kind: "delimited" }>, "width" | "more" | "hasSlashes" | "endsEarly" | "areQuotesText">>;

/**
 * Finds the rows of a text that arrives in pieces, wherever it is cut. Lines end with "\n", "\r\n" or "\r". Empty lines count only in files
 * with one value per line. A quote has a meaning only at the start of a value, or after blanks there; within the value, two quotes stand
 * for one.
 */
export class DelimitedReader implements RowReader {
    private readonly delimiter: string;
    private readonly take: RowTaker;
    private readonly layout: Layout;
    private readonly row = new FileRow();
    private rest = "";
    /** The rest can't contain a complete row until it has reached this length. */
    private enough = 0;
    private line = 1;
    /** Whether the last piece ended with "\r", so that "\n" at the start of the next one doesn't count as an empty line. */
    private isAfterReturn = false;

    constructor(delimiter: string, take: RowTaker, layout: Layout = {}) {
        this.delimiter = delimiter;
        this.take = take;
        this.layout = layout;
    }

    write(piece: string): void {
        this.rest += piece;
        if (this.rest.length >= this.enough) {
            this.read(false);
            this.enough = this.rest.length * 2;
        }
    }

    /** The last row may have no line ending. */
    end(): void {
        this.read(true);
    }

    private read(isLast: boolean): void {
        const { rest: text, delimiter, row } = this;
        const { width = Infinity, more = 0, hasSlashes, endsEarly, areQuotesText } = this.layout;
        const { length } = text;
        const first = delimiter.charCodeAt(0);
        const isLong = delimiter.length > 1;
        let at = 0;
        if (this.isAfterReturn && length > 0) {
            at = text.charCodeAt(0) === lineFeed ? 1 : 0;
            this.isAfterReturn = false;
        }
        let rowStart = at;
        /** A row with values but no line ending is complete only at the end of the file. */
        const begunAtMost = isLast ? 0 : Infinity;
        let count = 0;
        let lines = 1;
        row.text = text;
        while (at < length || count > begunAtMost) {
            const begin = at;
            if (!areQuotesText && text.charCodeAt(at) === blank && first !== blank) {
                at = quoteBehindBlanks(text, at);
            }
            let from = at;
            let how: number = written.plain;
            let end = at;
            if (!areQuotesText && text.charCodeAt(at) === quote) {
                from++;
                const close = hasSlashes ? unslashedQuote(text, from) : closingQuote(text, from);
                if (close < 0 && !isLast && length - at <= longestQuoted) {
                    break;
                }
                if (close < 0 || close - at > longestQuoted || this.isOpening(text, from, close) || this.isWithin(text, from, close)) {
                    const next = lineEnd(text, at);
                    if (next === length && !isLast) {
                        break;
                    }
                    this.take.broken({
                        line: this.line,
                        value: text.slice(rowStart, next),
                        why: "The quote at the start of a value is never closed",
                    });
                    this.line += lines;
                    at = rowStart = this.afterLineEnd(text, next);
                    count = 0;
                    lines = 1;
                    continue;
                }
                how = text.indexOf('"', from) === close ? written.quoted : hasSlashes ? written.slashed : written.doubled;
                lines += linesIn(text, from, close);
                end = close + 1;
            }
            const valueEnd = end - 1;
            const behind = end;
            let code = 0;
            for (; end < length; end++) {
                code = text.charCodeAt(end);
                if (code === lineFeed || code === carriageReturn || (code === first && (!isLong || text.startsWith(delimiter, end)))) {
                    break;
                }
            }
            if (end === length && !isLast) {
                break;
            }
            if (how === written.plain) {
                row.set(count, from, end, end === from ? written.nothing : how);
            } else if (end === behind) {
                row.set(count, from, valueEnd, how);
            } else if (begin + 1 === from) {
                row.set(count, from, end, written.doubled);
            } else {
                row.set(count, begin, end, written.plain);
            }
            if (text.charCodeAt(from) === equalsSign) {
                takeFromFormula(row, count);
            }
            count++;
            if (end < length && code === first) {
                at = end + delimiter.length;
                continue;
            }
            // In any other line, the last value may be empty because a value before it contains the delimiter.
            if (count > width && (count === width + more || this.line === 1)) {
                count = Math.max(width, row.how.subarray(0, count).findLastIndex((each) => each !== written.nothing) + 1);
            }
            // A single value is more often a note.
            if (endsEarly && count > 1) {
                while (count < width) {
                    row.set(count++, 0, 0, written.nothing);
                }
            }
            row.count = count;
            row.line = this.line;
            this.take.row(row);
            this.line += lines;
            at = rowStart = this.afterLineEnd(text, end);
            count = 0;
            lines = 1;
        }
        this.rest = isLast ? "" : text.slice(rowStart);
    }

    /**
     * Whether the quote at `at` opens another value. Then the value that begins at `from` was never closed, for example because its line was
     * cut off.
     */
    private isOpening(text: string, from: number, at: number): boolean {
        const { delimiter } = this;
        const next = at + 1;
        return (
            !text.startsWith(delimiter, next)
            && next + delimiter.length <= text.length
            && !/\s/.test(text[next]!)
            && at > from
            && (/[\r\n]/.test(text[at - 1]!) || (at >= from + delimiter.length && text.endsWith(delimiter, at)))
        );
    }

    /**
     * Whether the quote at `at` is within a value of a later line, as in `5" pipe`. Then the value that begins at `from` was never closed. In
     * files whose quotes aren't doubled, such a value ends with another quote.
     */
    private isWithin(text: string, from: number, at: number): boolean {
        let end = at + 1;
        while (end < text.length && !"\r\n".includes(text[end]!) && !text.startsWith(this.delimiter, end)) {
            end++;
        }
        const behind = text.slice(at + 1, end).trim();
        return end < text.length && behind !== "" && !behind.endsWith('"') && /[\r\n]/.test(text.slice(from, at));
    }

    private afterLineEnd(text: string, at: number): number {
        if (text.charCodeAt(at) !== carriageReturn) {
            return Math.min(at + 1, text.length);
        }
        this.isAfterReturn = at + 1 === text.length;
        return text.charCodeAt(at + 1) === lineFeed ? at + 2 : at + 1;
    }
}

/** In `1, "Anna"`, returns the place of the quote. Blanks before any other value belong to it. */
function quoteBehindBlanks(text: string, from: number): number {
    let at = from;
    while (text.charCodeAt(at) === blank) {
        at++;
    }
    return text.charCodeAt(at) === quote ? at : from;
}

const plainFormula = /^="(?:[^"]|"")*"$/;
const quotedFormula = /^=""(?:[^"]|"{4})*""$/;

/** Files for Excel contain texts such as 007 as ="007", since Excel would change them. Only the text itself is the value. */
function takeFromFormula(row: FileRow, column: number): void {
    const [from, to, how] = [row.from[column]!, row.to[column]!, row.how[column]];
    const formula = row.text.slice(from, to);
    if (how === written.plain && plainFormula.test(formula)) {
        row.set(column, from + 2, to - 1, written.doubled);
    } else if (how === written.doubled && quotedFormula.test(formula)) {
        row.set(column, from + 3, to - 2, written.doubledTwice);
    }
}

/** Returns -1 if this text has no closing quote. A quote at the very end may be the first of two. */
function closingQuote(text: string, from: number): number {
    let at = text.indexOf('"', from);
    while (at >= 0 && text.charCodeAt(at + 1) === quote) {
        at = text.indexOf('"', at + 2);
    }
    return at;
}

/** Like `closingQuote`, for files in which a quote within a value is written as \". */
function unslashedQuote(text: string, from: number): number {
    for (let at = text.indexOf('"', from); at >= 0; at = text.indexOf('"', at + 1)) {
        let slash = at - 1;
        while (slash >= from && text.charCodeAt(slash) === backslash) {
            slash--;
        }
        const isSlashed = (at - slash) % 2 === 0;
        if (!isSlashed && text.charCodeAt(at + 1) !== quote) {
            return at;
        }
        at += isSlashed ? 0 : 1;
    }
    return -1;
}

function lineEnd(text: string, from: number): number {
    let at = from;
    while (at < text.length && text.charCodeAt(at) !== lineFeed && text.charCodeAt(at) !== carriageReturn) {
        at++;
    }
    return at;
}

function linesIn(text: string, from: number, to: number): number {
    let count = 0;
    for (let at = from; at < to; at++) {
        const code = text.charCodeAt(at);
        if (code === lineFeed || (code === carriageReturn && text.charCodeAt(at + 1) !== lineFeed)) {
            count++;
        }
    }
    return count;
}
