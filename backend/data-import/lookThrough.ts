import { open } from "node:fs/promises";
import { guessDelimiter, usualCount } from "./delimiters.ts";
import { DelimitedReader } from "./delimitedReader.ts";
import type { Encoding } from "./encodingNames.ts";
import { encodingOf, findEncoding, type FoundEncoding } from "./encodings.ts";
import { FileLook } from "./fileLook.ts";
import { written, type FileRow } from "./fileRow.ts";
import { createTextReader, readRows } from "./fileReader.ts";
import { textOf, textPieces } from "./fileText.ts";
import type { FileForm } from "./importTypes.ts";
import { JsonReader, listWithin } from "./jsonReader.ts";
import type { FileKnown, FileSeen, LookPart, RowsSeen } from "./requests.ts";
import { openWorkbook, type Workbook } from "./xlsxReader.ts";

/** How much of a file is read to detect its kind and its delimiter, in bytes. */
const startSize = 1 << 17;

/** How much of that is enough to preview other settings immediately, in bytes. */
const shownSize = 1 << 14;

type TextForm = Exclude<FileForm, { kind: "xlsx" }>;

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

/** Returns the number of values in most of the first lines. */
function widthOf(text: string, delimiter: string): number {
    const counts: number[] = [];
    const reader = new DelimitedReader(delimiter, { row: ({ count }) => counts.push(count), broken: () => {} });
    reader.write(text);
    reader.end();
    return usualCount(counts) || 1;
}

/** Detects the layout of the rows from the beginning of a text. */
function textForm(text: string, encoding: Encoding, known: FileKnown): TextForm {
    if (known.delimiter === undefined && /^\s*(?:\[\s*[{\]]|\{\s*["}])/.test(text)) {
        const within = listWithin(text);
        return { kind: "json", encoding, names: [], ...(within !== undefined && { within }) };
    }
    const delimiter = known.delimiter ?? guessDelimiter(text);
    return { kind: "delimited", encoding, delimiter, width: widthOf(text, delimiter), hasNames: true };
}

/** Collects what the rows of a text show. If the text is only the beginning of a file, its last row is cut off and doesn't count. */
function createTextLook(
    form: TextForm,
    known: FileKnown,
): { rows: FileLook; write(text: string): void; result(isWhole: boolean): RowsSeen & Pick<FileSeen, "form" | "isGarbled"> } {
    const look = new FileLook(form.kind === "json", form.kind === "delimited" ? form.width : undefined);
    const reader = createTextReader(form, look);
    let isGarbled = false;
    return {
        rows: look,
        write(text) {
            isGarbled ||= text.includes("\uFFFD");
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
            return { ...seen, form: { ...form, hasNames: seen.hasNames }, isGarbled };
        },
    };
}

/** Returns a first guess from the beginning of a text while the complete file is still being read. */
export function glance(start: Uint8Array, size: number, known: FileKnown): FileSeen {
    const { encoding, word }: FoundEncoding = known.encoding ? { encoding: known.encoding } : encodingOf(start);
    const text = textOf(start, encoding);
    const look = createTextLook(textForm(text, encoding, known), known);
    look.write(text);
    return { ...look.result(start.length === size), size, start, ...(word && { word }) };
}

/** The number of rows that decide where a sheet's table begins. */
const firstRows = 100;

/** Returns the first row with about as many cells as most rows. Rows above it are titles. */
async function tableStart({ rows }: Workbook, sheet: string): Promise<number> {
    const filled: { line: number; cells: number }[] = [];
    const take = {
        row({ line, count, how }: FileRow): void {
            filled.push({ line, cells: how.subarray(0, count).filter((each) => each !== written.nothing).length });
        },
        broken(): void {},
    };
    for await (const _ of rows(sheet, take)) {
        if (filled.length >= firstRows) {
            break;
        }
    }
    const usual = usualCount(filled.slice(0, firstRows).map(({ cells }) => cells));
    // Some columns may have no name.
    return filled.find(({ cells }) => cells >= usual * 0.7)?.line ?? 1;
}

async function lookThroughSheet(file: string, size: number, known: FileKnown, tell: (part: LookPart) => Promise<void>): Promise<FileSeen> {
    const workbook = await openWorkbook(file);
    const { sheets } = workbook;
    const sheet = known.sheet !== undefined && sheets.includes(known.sheet) ? known.sheet : sheets[0]!;
    const form = { kind: "xlsx", sheet, hasNames: true, from: await tableStart(workbook, sheet) } as const;
    const look = new FileLook(true);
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
        throw new Error("This workbook has Excel's old format (XLS). Save it as XLSX and import that.");
    }
    const shown = start.slice(0, shownSize);
    if (shown.length < size) {
        await tell({ start: shown, size });
    }
    const { encoding, word }: FoundEncoding = known.encoding ? { encoding: known.encoding } : await findEncoding(file);
    if (!encoding.startsWith("utf-16") && start.includes(0)) {
        throw new Error("This isn't a text file. CSV, JSON and XLSX files can be imported.");
    }
    const form = textForm(textOf(start, encoding), encoding, known);
    const readAll = async (form: TextForm): Promise<ReturnType<typeof createTextLook>> => {
        const look = createTextLook(form, known);
        for await (const { text, share } of textPieces(file, encoding)) {
            look.write(text);
            await tell(share);
        }
        return look;
    };
    const look = await readAll(form);
    const { betterWidth } = look.rows;
    const best = form.kind === "delimited" && betterWidth !== undefined ? await readAll({ ...form, width: betterWidth }) : look;
    return { ...best.result(true), size, modified, start: shown, ...(word && { word }) };
}
