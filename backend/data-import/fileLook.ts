import { ColumnFacts, nullWords } from "./columnFacts.ts";
import { decimalSigns } from "./decimalSigns.ts";
import { isEmptyLine, usualWidth } from "./delimiters.ts";
import type { FileForm } from "./importTypes.ts";
import { written, type FileRow, type RowTaker } from "./fileRow.ts";
import type { GuessedColumn, RowsKnown, RowsSeen, ShownRow } from "./requests.ts";

/** The number of rows in the preview. */
const rowsShown = 100;
/** In UTF-16 units. */
const longestShown = 300;
/** If a file has one value per line, a longer first line is a value like all others, as in a log. */
const longestName = 64;
const dash = 45;
/** An email address, or a line of a log. Neither is a name unless there are numbers below it. */
const surelyValue = /^\S+@\S+\.\w+$|^\d{4}-\d\d-\d\d[ T]\d\d:/;
/** One line in this many must be shorter than the others if that is how the file is written. */
const leastShort = 100;
/** In a shorter table, any row may be an unusual one. */
const leastBeforeTotals = 3;

interface FirstRow {
    line: number;
    values: (string | null)[];
    how: number[];
}

/** Whether some values are the same in both rows, but not all of them: files that were joined together contain their names again. */
const isPartlySame = (one: readonly (string | null)[], other: readonly (string | null)[]): boolean =>
    one.some((value, column) => value && value === other[column]) && one.some((value, column) => value !== other[column]);

/**
 * Whether the first row contains column names: texts above numbers, dates and the like. If everything is text, the names must all differ,
 * none may be a value of its own column, and at most one may be missing.
 */
function hasColumnNames(
    { values, how }: FirstRow,
    facts: readonly ColumnFacts[],
    shown: readonly ShownRow[],
    quotesMeanText: boolean,
): boolean {
    const columns = values.map((_, column) => column);
    const typed = columns.filter((column) => facts[column]?.isText === false);
    const isText = (column: number): boolean => {
        const own = new ColumnFacts(quotesMeanText);
        own.add(values[column] ?? "", 0, values[column]?.length ?? 0, how[column]!);
        // Plans often have the first day of each month above their numbers.
        return own.hasDates ? typed.includes(column) && !facts[column]!.hasDates : own.isText;
    };
    const names = values.filter((value) => value !== null && value.trim() !== "" && !nullWords.has(value));
    // In "Product, 2025, 2026" and in "Product, Price, 2025", the numbers are names too.
    const years = typed.filter((column) => /^\s*(?:19|20)\d\d\s*$/.test(values[column] ?? "") && !facts[column]!.hasYears);
    const areYears =
        (years.length > 1 || typed.some((column) => names.includes(values[column]!) && isText(column)))
        && years.every((column, at) => at === 0 || Math.abs(Number(values[column]) - Number(values[years[at - 1]!])) === 1);
    // Numbers and codes are values.
    if (!names.some((name) => /\p{L}/u.test(name!))) {
        return false;
    }
    return typed.length > 0
        ? typed.every((column) => isText(column) || (areYears && years.includes(column)))
              && typed.some((column) => names.includes(values[column]!) || (!values[column] && !facts[column]!.hasEmpty))
        : columns.every(isText)
              && names.every((name) => columns.length > 1 || name!.length <= longestName)
              && names.length >= values.length - 1
              && new Set(names).size === names.length
              && !shown.some((row) => isPartlySame(row.values, values))
              && !names.some((name) => surelyValue.test(name!));
}

/** Collects what is known about a file's columns while its rows are read. */
export class FileLook implements RowTaker {
    private readonly kind: FileForm["kind"];
    private readonly quotesMeanText: boolean;
    private readonly width: number | undefined;
    private readonly keepsEmpty: boolean;
    private readonly facts: ColumnFacts[] = [];
    /** A sheet's texts as they would be in a text file. Some are numbers, written as in the user's country. */
    private readonly texts: ColumnFacts[] = [];
    /** The same for lines with fewer values than expected. */
    private readonly shortFacts: ColumnFacts[] = [];
    private shortLines = 0;
    private readonly shown: ShownRow[] = [];
    /** The first row may contain the names, so it is added only after all the others. */
    private first: FirstRow | undefined;
    /** Other rows with the same values, since people join files together with their names. */
    private repeated = 0;
    private rows = 0;
    private emptyLines = 0;
    /** How many lines have each number of values. */
    private readonly widths = new Map<number, number>();

    /**
     * `width` is the expected number of values per line. Lines with another number don't fit, and are ignored when the columns are guessed.
     */
    constructor(kind: FileForm["kind"], width?: number, keepsEmpty = false) {
        this.kind = kind;
        this.quotesMeanText = kind !== "delimited";
        this.width = width;
        this.keepsEmpty = keepsEmpty;
    }

    row(row: FileRow): void {
        const { width, shown, facts } = this;
        const { count, text, from, to, how, line } = row;
        if (isNoRow(row, width, this.keepsEmpty)) {
            this.emptyLines += isRuled(row) || (count > 1 && row.value(0) === null) ? 1 : 0;
            return;
        }
        this.rows++;
        if (width !== undefined && !isEmptyLine(row)) {
            this.widths.set(count, (this.widths.get(count) ?? 0) + 1);
        }
        if (shown.length < rowsShown) {
            const values = Array.from({ length: count }, (_, column) => row.value(column));
            if (!this.first && (width ?? count) === count) {
                this.first = { line, values, how: [...how.subarray(0, count)] };
                return;
            }
            const cut = values.map((value) => value?.slice(0, longestShown) ?? null);
            shown.push(this.shownRow({ line, values: cut, how: [...how.subarray(0, count)] }));
        }
        if (this.first?.values.every((value, column) => value === row.value(column)) && this.first.values.length === count) {
            this.repeated++;
        } else if (width === undefined || count === width) {
            for (let column = 0; column < count; column++) {
                this.add(column, text, from[column]!, to[column]!, how[column]!);
            }
            // In a sheet, rows end with their last value.
            for (let column = count; column < facts.length; column++) {
                facts[column]?.add(text, 0, 0, written.nothing);
            }
        } else if (count > 1 && count < width) {
            this.shortLines++;
            for (let column = 0; column < count; column++) {
                (this.shortFacts[column] ??= new ColumnFacts(this.quotesMeanText)).add(text, from[column]!, to[column]!, how[column]!);
            }
        }
    }

    private shownRow({ line, values, how }: FirstRow): ShownRow {
        const numbers = this.kind === "xlsx" ? values.flatMap((_, column) => (how[column] === written.plain ? column : [])) : [];
        return { line, values, ...(numbers.length > 0 && { numbers }) };
    }

    private add(column: number, text: string, from: number, to: number, how: number): void {
        (this.facts[column] ??= new ColumnFacts(this.quotesMeanText)).add(text, from, to, how);
        if (this.kind === "xlsx" && how === written.quoted) {
            (this.texts[column] ??= new ColumnFacts(false)).add(text, from, to, written.plain);
        }
    }

    broken(): void {
        this.rows++;
    }

    /** The number of lines with the expected number of values. */
    get fitting(): number {
        return this.widths.get(this.width!) ?? 0;
    }

    /** The usual number of values, if it isn't the expected one. Files sometimes gain a column part of the way through. */
    get betterWidth(): number | undefined {
        const width = usualWidth(this.widths);
        return this.widths.size === 0 || width === this.width ? undefined : width;
    }

    /**
     * Whether shorter lines only leave out empty values at their end. They could also be the two parts of lines with a line break. Then some
     * begin with a text, and for each part with 2 of 5 values, there is another one with 4. A few lines may have been cut off, for example
     * by a power failure.
     */
    get endsEarly(): boolean {
        const { widths, shortLines } = this;
        const areUsual = shortLines > 1 && shortLines * leastShort >= this.rows;
        const areTexts = this.facts.map(({ isText }) => isText);
        const unpaired = [...widths]
            .filter(([count]) => count > 1 && count < this.width!)
            .reduce((sum, [count, times]) => sum + Math.max(0, times - (widths.get(this.width! + 1 - count) ?? 0)), 0);
        const areWhole = areTexts[0] === false || unpaired * 2 > shortLines;
        return areUsual && areWhole && this.shortFacts.every((short, column) => areTexts[column] || !short.hasTexts);
    }

    /** `names` are the column names if they don't come from a row. `delimiter` is that of a text file, or "" with one value per line. */
    result(known: RowsKnown, names?: readonly string[], delimiter?: string): RowsSeen {
        const { first, facts, shown, quotesMeanText } = this;
        // The last row often begins with a text such as "Total". It then doesn't decide the types, and is shown as a row that doesn't fit.
        const begins = facts.find(({ isEmptyAtEnd }) => !isEmptyAtEnd);
        if (
            names === undefined
            && this.rows > leastBeforeTotals
            && begins?.isLabelAtEnd
            && facts.some((column) => column.isOnlyEmptyAtEnd)
        ) {
            facts.forEach((column) => column.ignoreTextAtEnd());
        }
        const hasNames =
            first !== undefined && names === undefined && (known.hasNames ?? hasColumnNames(first, facts, shown, quotesMeanText));
        if (first && !hasNames) {
            first.values.forEach((value, column) => {
                for (let row = 0; row <= this.repeated; row++) {
                    this.add(column, value ?? "", 0, value?.length ?? 0, first.how[column]!);
                }
            });
        }
        const width = Math.max(names?.length ?? 0, first?.values.length ?? 0, facts.length);
        const all = Array.from({ length: width }, (_, column) => facts[column] ?? new ColumnFacts(quotesMeanText));
        const signs = decimalSigns(all, delimiter, known);
        const textSigns = decimalSigns(Object.values(this.texts), "", { thousands: known.thousands });
        const areQuotesNeeded = !all.some(({ hasNeedlessQuotes }) => hasNeedlessQuotes);
        return {
            hasNames,
            decimalComma: signs.decimalComma,
            rows: this.rows - (hasNames ? 1 : 0),
            ...(this.emptyLines > 0 && { emptyLines: this.emptyLines }),
            shown: first && !hasNames ? [this.shownRow(first), ...shown.slice(0, rowsShown - 1)] : shown,
            columns: all.map((facts, column): GuessedColumn => {
                const text = this.texts[column];
                const own = signs.of(facts);
                const { decimalComma, isOpen } = text ? textSigns.of(text) : own;
                const type = facts.type(own.decimalComma);
                const name = names?.[column] ?? (hasNames ? first.values[column] : null) ?? "";
                const { currency } = facts;
                return {
                    name: name.trim(),
                    type,
                    ...(facts.isUtc && { isUtc: true }),
                    hasEmpty: facts.hasEmpty,
                    ...facts.empties(type, areQuotesNeeded),
                    ...facts.dateOrder,
                    ...(facts.isYearFirst && { isYearFirst: true }),
                    ...(currency !== undefined && { currency }),
                    ...(decimalComma !== signs.decimalComma && { decimalComma }),
                    ...(isOpen && { openNumber: (text ?? facts).openNumber }),
                };
            }),
        };
    }
}

/** Whether each value is a line of dashes, as some programs write them below the names. */
function isRuled({ count, text, from, to }: FileRow): boolean {
    for (let column = 0; column < count; column++) {
        if (to[column]! - from[column]! < 2) {
            return false;
        }
        for (let at = from[column]!; at < to[column]!; at++) {
            if (text.charCodeAt(at) !== dash) {
                return false;
            }
        }
    }
    return true;
}

/**
 * An empty line isn't a row unless each line has one value. Lines such as ";;;" and "--;---" aren't rows either unless `keepsEmpty` is set.
 * Nor is the line "sep=;", with which some files begin.
 */
export function isNoRow(row: FileRow, width: number | undefined, keepsEmpty = false): boolean {
    const { count, how, line } = row;
    if (width === undefined) {
        return false;
    }
    const isEmpty =
        width > 1
        && (how[0] === written.nothing
            ? count === 1 || (!keepsEmpty && how.subarray(0, count).every((each) => each === written.nothing))
            : !keepsEmpty && isRuled(row));
    return isEmpty || (line === 1 && count <= 2 && row.value(0) === "sep=" && !row.value(1));
}
