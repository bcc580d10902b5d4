/*
 * Writes small XLSX workbooks from strings of XML and checks what the import makes of them. Some
 * tests go through `openWorkbook` alone and compare raw rows, while others go through
 * `lookThrough` and compare the chosen sheet, the table's form and the guessed columns. They share
 * one set of workbook parts and replace single entries by spreading over it. Each workbook
 * overwrites the previous one at the same path, so it must be read to its end before the next is
 * written, and the tests can't run concurrently.
 */
import { mkdtemp, open, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createZipFile } from "../results-export/zipFile.ts";
import { lookThrough } from "./lookThrough.ts";
import { previewOf } from "./preview.ts";
import type { GuessedColumn } from "./requests.ts";
import { openRowSource } from "./rowSource.ts";
import { openWorkbook } from "./xlsxReader.ts";

const folder = await mkdtemp(join(tmpdir(), "import-"));
afterAll(() => rm(folder, { recursive: true }));

/**
 * The keys of `parts` become the names of the zip's entries, so they must be the paths that the
 * reader looks up, such as "xl/styles.xml".
 */
async function writeWorkbook(parts: Record<string, string>): Promise<string> {
    const path = join(folder, "book.xlsx");
    const file = await open(path, "w");
    const zip = createZipFile(file);
    for (const [name, text] of Object.entries(parts)) {
        const entry = zip.entry(name);
        await entry.write(text);
        await entry.end();
    }
    await zip.end();
    await file.close();
    return path;
}

type Row = [line: number, ...values: (string | null)[]];

/**
 * Copies the values out of each row while `take.row` runs, because the reader fills one and the
 * same row object again for the next row. Keeping the object itself would leave every entry
 * showing the last row.
 */
async function rowsOf(path: string, sheet: string): Promise<Row[]> {
    const workbook = await openWorkbook(path);
    const rows: Row[] = [];
    const take = {
        row: (row: { line: number; count: number; value(column: number): string | null }) =>
            rows.push([row.line, ...Array.from({ length: row.count }, (_, column) => row.value(column))]),
        broken: () => {},
    };
    // The rows come from a generator, so nothing is parsed until this loop asks for it.
    for await (const _ of workbook.rows(sheet, take)) {
        // A sheet this small arrives in one piece.
    }
    return rows;
}

/**
 * The cells have no reference, so each lands one column after the previous one. Without a type
 * they count as numbers, and `style` is an index into the `cellXfs` of the styles, not a format's
 * id.
 */
const cells = (style: number, ...values: string[]): string => values.map((value) => `<c s="${style}"><v>${value}</v></c>`).join("");

/**
 * Covers spellings that differ between programs: relative and absolute targets, prefixed names,
 * CDATA, and rows and cells without references. The `xf` in `cellStyleXfs` must not be counted, or
 * every style would shift by one: style 1 has to mean format 14, and style 2 format 170. Row 6 has
 * only styled, empty cells and must not appear.
 */
const parts = {
    "xl/_rels/workbook.xml.rels":
        '<Relationships><Relationship Id="a" Target="worksheets/one.xml"/><Relationship Id="b" Target="/xl/worksheets/two.xml"/></Relationships>',
    "xl/workbook.xml":
        '<x:workbook xmlns:x="m" xmlns:r="r"><x:sheets><x:sheet name="Fish &amp; chips" r:id="a"/><x:sheet name="Two" r:id="b"/></x:sheets></x:workbook>',
    "xl/styles.xml":
        '<styleSheet><numFmts><numFmt numFmtId="170" formatCode="dd/mm/yyyy\\ hh:mm"/><numFmt numFmtId="171" formatCode="[Red]0.00&quot; days&quot;"/><numFmt numFmtId="172" formatCode="[h]:mm"/><numFmt numFmtId="173" formatCode="000\\-000"/></numFmts>'
        + '<cellStyleXfs><xf numFmtId="14"/></cellStyleXfs><cellXfs><xf/><xf numFmtId="14"/><xf numFmtId="170"/><xf numFmtId="20"/><xf numFmtId="171"/><xf numFmtId="172"/><xf numFmtId="173"/></cellXfs></styleSheet>',
    "xl/sharedStrings.xml":
        "<sst><si><t>name</t></si><si><r><t>Z</t></r><r><t><![CDATA[oë]]></t></r><rPh><t>sound</t></rPh></si><si><t>a_x000D_b &lt;c&gt;</t></si></sst>",
    "xl/worksheets/one.xml": `<worksheet><sheetData>
        <row r="1"><c r="A1" t="s"><v>0</v></c><c r="C1" t="inlineStr"><is><t><![CDATA[note]]></t></is></c></row>
        <row r="4"><c r="A4" t="s"><v>1</v></c><c r="AA4" t="s"><v>2</v></c></row>
        <row>${cells(0, "12345678901234567890", "4.0999999999999996", "1E-3")}<c t="b"><v>1</v></c><c t="e"><v>#N/A</v></c><c t="str"><f>1</f><v>007</v></c><c/></row>
        <row r="6"><c r="A6" s="1"/><c r="B6" s="1"/></row>
        </sheetData></worksheet>`,
    "xl/worksheets/two.xml": `<worksheet><sheetData><row>${cells(1, "46115", "59", "46115.5", "-18129")}${cells(2, "46115.33194444445")}${cells(3, "0.75")}${cells(4, "1.5")}${cells(5, "1.5")}${cells(6, "1067")}<c><f>A1+1</f><v/></c></row></sheetData></worksheet>`,
};

test("cells appear where their references say, with texts and numbers as spreadsheets show them", async () => {
    const path = await writeWorkbook(parts);
    // "AA" is 1 * 26 + 1 = 27, so column 26 counted from 0. That leaves columns 1 to 25 empty
    // after A4.
    const gap = Array.from({ length: 25 }, () => null);
    expect(await rowsOf(path, "Fish & chips")).toEqual([
        [1, "name", null, "note"],
        [4, "Zoë", ...gap, "a\rb <c>"],
        [5, "12345678901234567890", "4.1", "1E-3", "true", "#N/A", "007", null],
    ]);
});

// The fraction of a day gives the time: 0.75 * 24 is 18:00, and 1.5 days in "[h]:mm" are 36 hours.
// The same 1.5 stays a number in the format whose letters d, y and s are only in quoted text.
test("dates and codes are recognised by their format, and a formula without a result isn't empty", async () => {
    const path = await writeWorkbook(parts);
    expect(await rowsOf(path, "Two")).toEqual([
        [
            1,
            "2026-04-03",
            "1900-02-28",
            "2026-04-03 12:00:00",
            "1850-05-12",
            "2026-04-03 07:58:00",
            "18:00:00",
            "1.5",
            "36:00:00",
            "001-067",
            "=A1+1",
        ],
    ]);
    // Here day 0 is 1904-01-01, so 59 is 1904-02-29, and 46115 falls 1462 days later than in the
    // other system.
    const from1904 = {
        ...parts,
        "xl/workbook.xml": parts["xl/workbook.xml"].replace("<x:sheets>", '<x:workbookPr date1904="1"/><x:sheets>'),
    };
    expect((await rowsOf(await writeWorkbook(from1904), "Two"))[0]!.slice(0, 3)).toEqual([1, "2030-04-04", "1904-02-29"]);
    // Excel counts a 29 February 1900 that never existed, and Calc doesn't. Their dates therefore
    // differ by a day before March 1900 and agree afterwards, which is why only the second value
    // changes.
    const fromCalc = {
        ...parts,
        "xl/workbook.xml": parts["xl/workbook.xml"].replace("<x:sheets>", '<x:fileVersion appName="Calc"/><x:sheets>'),
    };
    expect((await rowsOf(await writeWorkbook(fromCalc), "Two"))[0]!.slice(0, 3)).toEqual([1, "2026-04-03", "1900-02-27"]);
});

/**
 * Type "str" makes every value a text, even "950". Values go into the XML as they are, so they
 * must not need escaping.
 */
const textRow = (line: number, ...values: string[]): string =>
    `<row r="${line}">${values.map((value) => `<c t="str"><v>${value}</v></c>`).join("")}</row>`;

test("the sheet that was last looked at is read first, unless it is empty or has only a title", async () => {
    const read = async (view: string, one: string, others = {}): Promise<string> => {
        const path = await writeWorkbook({
            ...parts,
            "xl/workbook.xml": parts["xl/workbook.xml"].replace("<x:sheets>", `${view}<x:sheets>`),
            "xl/worksheets/one.xml": one,
            ...others,
        });
        const { form } = await lookThrough(path, {}, async () => {});
        return form.kind === "xlsx" ? form.sheet : "";
    };
    const full = parts["xl/worksheets/one.xml"];
    expect(await read("", full)).toBe("Fish & chips");
    // `activeTab` counts from 0, and without it the first sheet is taken as the one last shown.
    expect(await read('<x:bookViews><x:workbookView activeTab="1"/></x:bookViews>', full)).toBe("Two");
    expect(await read("", "<worksheet><sheetData/></worksheet>")).toBe("Two");
    const title = `<worksheet><sheetData>${textRow(1, "Stock of May")}</sheetData></worksheet>`;
    // Two rows in a single column are enough for a table, whereas the lone title cell isn't.
    const table = { "xl/worksheets/two.xml": `<worksheet><sheetData>${textRow(1, "shelf")}${textRow(2, "A")}</sheetData></worksheet>` };
    expect(await read("", title, table)).toBe("Two");
});

test("a title above a sheet's table isn't part of it", async () => {
    const sheet = `<worksheet><sheetData>${textRow(1, "Stock of May")}${textRow(3, "shelf", "by", "note")}${textRow(4, "A", "mia", "x")}${textRow(5, "B", "tom")}${textRow(6, "C", "tom", "y")}</sheetData></worksheet>`;
    const path = await writeWorkbook({ ...parts, "xl/worksheets/two.xml": sheet });
    const seen = await lookThrough(path, { sheet: "Two" }, async () => {});
    expect(seen.form).toEqual({ kind: "xlsx", sheet: "Two", hasNames: true, from: 3, notes: 1 });
    expect(seen).toMatchObject({ rows: 3, columns: [{ name: "shelf" }, { name: "by" }, { name: "note" }] });
});

/**
 * "1.250" in the first column could be 1250 or 1.25. Only the prices differ between calls, so they
 * alone can settle it.
 */
async function columnsWith(prices: [string, string]): Promise<GuessedColumn[]> {
    const rows = [textRow(1, "sold", "price"), textRow(2, "950", prices[0]), textRow(3, "1.250", prices[1])].join("");
    const path = await writeWorkbook({ ...parts, "xl/worksheets/two.xml": `<worksheet><sheetData>${rows}</sheetData></worksheet>` });
    return (await lookThrough(path, { sheet: "Two" }, async () => {})).columns;
}

test("numbers that a sheet has as texts are written as in the user's country", async () => {
    const comma = { type: { kind: "text" }, decimalComma: true };
    // "7,50" can only have a decimal comma, and that also decides how the neighbouring column is
    // read.
    expect(await columnsWith(["1.250,50", "7,50"])).toMatchObject([comma, comma]);
    // Without such a hint, the ambiguous value is reported as open.
    expect(await columnsWith(["cheap", "dear"])).toMatchObject([{ openNumber: "1.250" }, { type: { kind: "text" } }]);
});

test("a sheet's own numbers keep their value next to texts with a decimal comma", async () => {
    const cells = ["<v>1.234</v>", "<v>950.5</v>"].map((cell, at) => `<row r="${at + 4}"><c>${cell}</c></row>`);
    const sheet = `<worksheet><sheetData>${textRow(1, "price")}${textRow(2, "1.250")}${textRow(3, "7,50")}${cells.join("")}</sheetData></worksheet>`;
    const path = await writeWorkbook({ ...parts, "xl/worksheets/two.xml": sheet });
    const { columns, form, size, decimalComma, shown } = await lookThrough(path, { sheet: "Two" }, async () => {});
    const column = { ...columns[0]!, from: 0, type: { kind: "decimal" } } as const;
    // The text "1.250" loses its separator for thousands, but the number 1.234 must not become
    // 1234.
    const values = ["1250", "7.50", "1.234", "950.5"];
    expect(previewOf([column], decimalComma, shown)).toEqual([values]);
    const rows: unknown[] = [];
    // The import itself has to give the same values as the preview, using the form and decimal
    // comma found above.
    for await (const block of openRowSource({ file: path, size, form, decimalComma, columns: [column] })) {
        rows.push(...block.rows.flat());
    }
    expect(rows).toEqual(values);
});
