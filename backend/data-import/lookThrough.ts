import { open } from "node:fs/promises";
import { guessDelimiter, hasSlashedQuotes, isEmptyLine, usualCount, usualWidth } from "./delimiters.ts";
import { DelimitedReader } from "./delimitedReader.ts";
import type { Encoding } from "./encodingNames.ts";
import { encodingOf, findEncoding, type FoundEncoding } from "./encodings.ts";
import { FileLook, isNoRow } from "./fileLook.ts";
import { written, type FileRow, type RowTaker } from "./fileRow.ts";
import { createTextReader, readRows } from "./fileReader.ts";
import { textOf, textPieces } from "./fileText.ts";
import type { FileForm } from "./importTypes.ts";
import { JsonReader, listWithin } from "./jsonReader.ts";
import { QuoteLook, type JoinedLines } from "./quotes.ts";
import type { FileKnown, FileSeen, LookPart, RowsSeen } from "./requests.ts";
import { openWorkbook, type Workbook } from "./xlsxReader.ts";

/** How much of a file is read to detect its kind and its delimiter, in bytes. */
const startSize = 1 << 17;

/** How much of that is enough to preview other settings immediately, in bytes. */
const shownSize = 1 << 14;

type TextForm = Exclude<FileForm, { kind: "xlsx" }>;
type DelimitedForm = Extract<FileForm, { kind: "delimited" }>;

async function startOf(file: string): Promise<{ start: Uint8Array; size: number; modified: number }> {
    const handle = await open(file);
    try {
        const { size, mtimeMs } = await handle.stat();
        const { buffer, bytesRead } = await handle.read(Buffer.alloc(Math.min(size, startSize)), 0, Math.min(size, startSize), 0);
        return { start: Uint8Array.from(buffer.subarray(0, bytesRead)), size, modified: mtimeMs };
    } finally {
        await handle.close();
    }
}

const begins = (start: Uint8Array, ...signs: number[]): boolean => signs.every((sign, at) => start[at] === sign);

/** Spreadsheets write all separators in this many lines. In the others, they leave out those after the last value. */
const fullLines = 16;

const valuesIn = ({ count, how }: FileRow): number => how.subarray(0, count).filter((each) => each !== written.nothing).length;

/**
 * Returns the number of values per line, and how many lines have it. Some programs end each line with a delimiter, except the one with the
 * names. `first` is the number of values in the first line, and `alike` how many lines have as many. With `endsEarly`, only the
 * first lines have all separators.
 */
function widthOf(
    text: string,
    delimiter: string,
    quotes: Pick<DelimitedForm, "hasSlashes" | "areQuotesText">,
): { width: number; more: number; fitting: number; first: number; alike: number; endsEarly: boolean } {
    const times = new Map<number, number>();
    /** The number of values up to the last one that isn't empty, for the lines with each number of values. */
    const filled = new Map<number, number>();
    /** The same for each line. */
    const ends: number[] = [];
    const counts: number[] = [];
    let first = 0;
    const take: RowTaker = {
        row(row) {
            const { count, how } = row;
            if (!isEmptyLine(row)) {
                const last = how.subarray(0, count).findLastIndex((each) => each !== written.nothing);
                first ||= last + 1;
                times.set(count, (times.get(count) ?? 0) + 1);
                filled.set(count, Math.max(filled.get(count) ?? 0, last + 1));
                counts.push(count);
                ends.push(last + 1);
            }
        },
        broken: () => {},
    };
    const reader = new DelimitedReader(delimiter, take, quotes);
    reader.write(text);
    reader.end();
    const usual = usualWidth(times);
    const least = Math.max(1, filled.get(usual) ?? 0);
    const width = counts.find((count) => count >= least && count <= usual) ?? usual;
    const [full = 0, ...others] = counts.slice(0, fullLines);
    const endsEarly =
        width > 1
        && full > width
        && others.length + 1 === fullLines
        && others.every((count) => count === full)
        && ends.slice(0, fullLines).filter((end) => end > width).length * 2 < fullLines;
    return {
        width: endsEarly ? full : width,
        more: endsEarly ? 0 : usual - width,
        fitting: times.get(usual) ?? 0,
        first,
        alike: times.get(first) ?? 0,
        endsEarly,
    };
}

function meaningOfQuotes(text: string, delimiter: string): boolean | JoinedLines {
    const quotes = new QuoteLook(delimiter);
    quotes.write(text);
    return quotes.areText;
}

/** Detects the layout of the rows from the beginning of a text. */
function textForm(text: string, encoding: Encoding, known: FileKnown): TextForm {
    if (known.delimiter === undefined && /^\s*(?:\[\s*[{\]]|\{\s*["}])/.test(text)) {
        const within = listWithin(text);
        return { kind: "json", encoding, names: [], ...(within !== undefined && { within }) };
    }
    const delimiter = known.delimiter ?? /^sep=(.)[\r\n]/.exec(text)?.[1] ?? guessDelimiter(text);
    const areQuotesText = known.areQuotesText ?? meaningOfQuotes(text, delimiter) === true;
    const plain = widthOf(text, delimiter, { areQuotesText });
    const slashed = !areQuotesText && hasSlashedQuotes(text, delimiter) ? widthOf(text, delimiter, { hasSlashes: true }) : undefined;
    const hasSlashes = slashed !== undefined && slashed.fitting >= plain.fitting;
    const { width, more, first, alike, endsEarly } = hasSlashes ? slashed : plain;
    const form = {
        kind: "delimited",
        encoding,
        delimiter,
        width,
        hasNames: true,
        ...(more > 0 && { more }),
        ...(hasSlashes && { hasSlashes }),
        ...(areQuotesText && { areQuotesText }),
        ...(endsEarly && { endsEarly }),
        ...(known.keepsEmpty && { keepsEmpty: true }),
    } as const;
    if (known.hasNames === false) {
        return form;
    }
    const below = known.keepsNotes ? undefined : namesBelowNotes(text, form, known);
    if (!below && first > width && width > 1) {
        // If most lines have no value in the last columns, only the names show how many there are. A note may have as many commas.
        const named = { ...form, width: first, endsEarly: true };
        const look = createTextLook(named, known);
        look.write(text);
        const { hasNames, columns } = look.rows.result(known);
        if (hasNames && (alike > 1 || columns.some(({ type }) => type.kind !== "text"))) {
            return named;
        }
    }
    return { ...form, ...(below ?? (isLastUnnamed(text, form, known) && { isUnnamed: true })) };
}

/** A line with fewer values is as often a note, such as "Account;12345". */
const leastNames = 3;

/**
 * Whether the last column has no name, as in the logs of Windows, which end with a long text. In statistics, the first column may have none
 * instead, so this must be clear.
 */
function isLastUnnamed(text: string, form: DelimitedForm, known: FileKnown): boolean {
    let names = 0;
    const take: RowTaker = {
        row(row) {
            names ||= isNoRow(row, form.width) ? 0 : row.count;
        },
        broken: () => {},
    };
    createTextReader(form, take).write(text);
    if (names < leastNames || names !== form.width - 1) {
        return false;
    }
    const look = createTextLook({ ...form, isUnnamed: true }, known);
    look.write(text);
    const { hasNames, columns } = look.rows.result(known);
    const areTexts = columns.map(({ type }) => type.kind === "text");
    return hasNames && areTexts.includes(false) && areTexts[0] === true && areTexts.at(-1) === true;
}

/** Finds the line with the names if other lines come before it. */
function namesBelowNotes(text: string, form: DelimitedForm, known: FileKnown): { from: number; notes: number } | undefined {
    const { width } = form;
    const lines: FilledLine[] = [];
    const take: RowTaker = {
        row(row) {
            if (!isNoRow(row, width) && !isEmptyLine(row)) {
                lines.push({ line: row.line, cells: row.count === width ? valuesIn(row) : 0 });
            }
        },
        broken: () => {},
    };
    createTextReader(form, take).write(text);
    const from = tableStart(lines);
    if (width === 1 || from === undefined || from === lines[0]?.line) {
        return undefined;
    }
    const look = createTextLook({ ...form, from }, known);
    look.write(text);
    const { hasNames, columns } = look.rows.result(known);
    // If all values are texts, the first line could just as well be a row with many empty values.
    const isSure = hasNames && columns.some(({ type }) => type.kind !== "text");
    return isSure ? { from, notes: lines.findIndex(({ line }) => line === from) } : undefined;
}

/** Collects what the rows of a text show. If the text is only the beginning of a file, its last row is cut off and doesn't count. */
function createTextLook(
    form: TextForm,
    known: FileKnown,
): {
    rows: FileLook;
    hasSlashes(): boolean;
    hasQuotes(): boolean;
    write(text: string): void;
    result(isWhole: boolean): RowsSeen & Pick<FileSeen, "form" | "isGarbled" | "hasQuotes">;
} {
    const { width, keepsEmpty } = form.kind === "delimited" ? form : {};
    const look = new FileLook(form.kind, width, keepsEmpty);
    const reader = createTextReader(form, look);
    let isGarbled = false;
    let hasSlashes = false;
    let hasQuotes = false;
    return {
        rows: look,
        hasSlashes: () => hasSlashes,
        hasQuotes: () => hasQuotes,
        write(text) {
            isGarbled ||= text.includes("\uFFFD");
            hasQuotes ||= form.kind === "delimited" && text.includes('"');
            hasSlashes ||= hasQuotes && form.kind === "delimited" && !form.areQuotesText && hasSlashedQuotes(text, form.delimiter);
            reader.write(text);
        },
        result(isWhole) {
            if (isWhole) {
                reader.end();
            }
            if (form.kind === "json") {
                const { names } = reader as JsonReader;
                return { ...look.result(known, names), form: { ...form, names }, isGarbled };
            }
            const seen = look.result(known, undefined, form.width > 1 ? form.delimiter : "");
            return { ...seen, form: { ...form, hasNames: seen.hasNames }, isGarbled, ...(hasQuotes && { hasQuotes }) };
        },
    };
}

/** Returns a first guess from the beginning of a text while the complete file is still being read. */
export function glance(start: Uint8Array, size: number, known: FileKnown): FileSeen {
    const { encoding, word }: FoundEncoding = known.encoding ? { encoding: known.encoding } : encodingOf(start, known.language);
    const text = textOf(start, encoding);
    const look = createTextLook(textForm(text, encoding, known), known);
    look.write(text);
    return { ...look.result(start.length === size), size, start, ...(word && { word }) };
}

/** The number of rows that decide where a sheet's table begins. */
const firstRows = 100;

interface FilledLine {
    line: number;
    /** The number of values that aren't empty. */
    cells: number;
}

/** Returns the first line with about as many values as most lines. */
function tableStart(lines: readonly FilledLine[]): number | undefined {
    const filled = lines.filter(({ cells }) => cells > 0);
    const usual = usualCount(filled.slice(0, firstRows).map(({ cells }) => cells));
    // Some columns may have no name.
    return filled.find(({ cells }) => cells >= usual * 0.7)?.line;
}

/** Passes the first rows of a sheet to `take`. */
async function readFirstRows({ rows }: Workbook, sheet: string, take: (row: FileRow) => void): Promise<void> {
    let count = 0;
    const counting: RowTaker = {
        row(row) {
            count++;
            take(row);
        },
        broken: () => {},
    };
    for await (const _ of rows(sheet, counting)) {
        if (count >= firstRows) {
            break;
        }
    }
}

/** Returns the first likely sheet with more than a title. */
async function likelySheet(workbook: Workbook): Promise<string> {
    for (const least of [2, 1]) {
        for (const sheet of workbook.likely) {
            let cells = 0;
            await readFirstRows(workbook, sheet, (row) => (cells += valuesIn(row)));
            if (cells >= least) {
                return sheet;
            }
        }
    }
    return workbook.likely[0]!;
}

/** Finds the row with the names if there are titles above it, otherwise the first row. */
async function sheetStart(workbook: Workbook, sheet: string, known: FileKnown): Promise<{ from: number; notes?: number }> {
    const lines: FilledLine[] = [];
    await readFirstRows(workbook, sheet, (row) => lines.push({ line: row.line, cells: valuesIn(row) }));
    const [first = 1, from] = [lines[0]?.line, tableStart(lines)];
    if (from === undefined || from === first || known.hasNames === false || known.keepsNotes) {
        return { from: first };
    }
    const look = new FileLook("xlsx");
    await readFirstRows(workbook, sheet, (row) => row.line >= from && look.row(row));
    return look.result({}).hasNames ? { from, notes: lines.findIndex(({ line }) => line === from) } : { from: first };
}

async function lookThroughSheet(file: string, size: number, known: FileKnown, tell: (part: LookPart) => Promise<void>): Promise<FileSeen> {
    const workbook = await openWorkbook(file);
    const { sheets } = workbook;
    const sheet = known.sheet !== undefined && sheets.includes(known.sheet) ? known.sheet : await likelySheet(workbook);
    const form = { kind: "xlsx", sheet, hasNames: true, ...(await sheetStart(workbook, sheet, known)) } as const;
    const look = new FileLook("xlsx");
    for await (const share of readRows(file, form, look)) {
        await tell(share);
    }
    const seen = look.result({ ...known, decimalComma: false });
    return { ...seen, form: { ...form, hasNames: seen.hasNames }, size, sheets };
}

/** Reads the complete file, because its last rows may be different from its first ones. */
export async function lookThrough(file: string, known: FileKnown, tell: (part: LookPart) => Promise<void>): Promise<FileSeen> {
    const { start, size, modified } = await startOf(file);
    if (begins(start, 0x50, 0x4b, 3, 4)) {
        return { ...(await lookThroughSheet(file, size, known, tell)), modified };
    }
    if (begins(start, 0xd0, 0xcf, 0x11, 0xe0)) {
        throw new Error("This workbook has a password or Excel's old format (XLS). Save it as XLSX without a password and import that.");
    }
    const shown = start.slice(0, shownSize);
    if (shown.length < size) {
        await tell({ start: shown, size });
    }
    const { encoding, word }: FoundEncoding = known.encoding ? { encoding: known.encoding } : await findEncoding(file, known.language);
    if (!encoding.startsWith("utf-16") && start.includes(0)) {
        throw new Error("This isn't a text file. CSV, JSON and XLSX files can be imported.");
    }
    const text = textOf(start, encoding);
    // Many websites offer such files as Excel workbooks.
    if (/^\s*<(?:\?xml|!doctype|html|head|meta|table)\b/i.test(text)) {
        throw new Error("This file has HTML or XML instead of rows. Open it in a spreadsheet program, save it as XLSX and import that.");
    }
    let form = textForm(text, encoding, known);
    const readAll = async (form: TextForm): Promise<ReturnType<typeof createTextLook>> => {
        const look = createTextLook(form, known);
        for await (const { text, share } of textPieces(file, encoding)) {
            look.write(text);
            await tell(share);
        }
        return look;
    };
    let best = await readAll(form);
    let joinedLines: JoinedLines | undefined;
    if (form.kind === "delimited" && best.hasQuotes() && known.areQuotesText === undefined) {
        const { delimiter } = form;
        const quotes = new QuoteLook(delimiter);
        for await (const { text, share } of textPieces(file, encoding)) {
            quotes.write(text);
            await tell(share);
            if (quotes.isSure) {
                break;
            }
        }
        quotes.end();
        const { areText } = quotes;
        if (typeof areText === "object") {
            joinedLines = areText;
        }
        if ((areText === true) !== (form.areQuotesText === true)) {
            form = textForm(text, encoding, { ...known, delimiter, areQuotesText: areText === true });
            best = await readAll(form);
        }
    }
    if (form.kind === "delimited") {
        let final = form;
        const readAgain = async (more: Partial<typeof form>): Promise<void> => {
            final = { ...final, ...more };
            best = await readAll(final);
        };
        if (!form.hasSlashes && best.hasSlashes()) {
            const slashed = { ...form, hasSlashes: true };
            const look = await readAll(slashed);
            [final, best] = look.rows.fitting >= best.rows.fitting ? [slashed, look] : [final, best];
        }
        if (best.rows.endsEarly) {
            await readAgain({ endsEarly: true });
        }
        const { betterWidth } = best.rows;
        if (betterWidth !== undefined) {
            // A file that gains a column doesn't get another name.
            const gained = betterWidth === final.width + 1 && best.rows.result(known).hasNames;
            await readAgain({
                width: betterWidth,
                more: undefined,
                ...(gained ? { isUnnamed: true } : { from: undefined, notes: undefined }),
            });
            if (best.rows.endsEarly) {
                await readAgain({ endsEarly: true });
            }
        }
    }
    return { ...best.result(true), size, modified, start: shown, ...(word && { word }), ...(joinedLines && { joinedLines }) };
}
