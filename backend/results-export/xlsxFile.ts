/*
 * Streams a table into an Excel workbook, which is a ZIP file of XML parts. Creating it writes the
 * beginning of the first sheet, `rows` adds to the current sheet and moves on to another when it
 * is full, and `end` closes the last one. The parts that list the sheets come last, since their
 * number isn't known earlier. All of this shares the current sheet and its row count, so each call
 * must settle before the next, and nothing may follow `end`.
 */
import type { FileHandle } from "node:fs/promises";
import type { EngineId } from "../../language/engines.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { fileText } from "./delimitedText.ts";
import { escapeXml, longestText, xlsxCell, xlsxName } from "./xlsxCells.ts";
import { createZipFile, type ZipEntry } from "./zipFile.ts";

/** The most rows in a sheet, including the heading. */
const mostRows = 1_048_576;
/** Some programs can't open workbooks with parts over 4 GB. */
const mostBytes = 3.9e9;
/** The longest name of a sheet, with room for a number. */
const longestName = 27;

const xml = (text: string): string => `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${text}`;
const main = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const office = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const parts = "http://schemas.openxmlformats.org/package/2006";
const type = "application/vnd.openxmlformats-officedocument.spreadsheetml";

/** "A" for 0, "AA" for 26. */
const letters = (index: number): string =>
    (index >= 26 ? letters(Math.floor(index / 26) - 1) : "") + String.fromCharCode(65 + (index % 26));

/**
 * The order must match `styles` in `xlsxCells.ts`, where each number is the position here plus
 * one: date 1, time 2, moment 3, exactMoment 4.
 */
const formats = ["yyyy\\-mm\\-dd", "hh:mm:ss", "yyyy\\-mm\\-dd\\ hh:mm:ss", "yyyy\\-mm\\-dd\\ hh:mm:ss.000"];
/** The first number available for custom formats. */
const firstFormat = 164;

/**
 * Cells refer to the entries of cellXfs by position: 0 is plain, 1 to 4 are the formats, and 5 is
 * the bold one for names. Another format would move the bold one to 6, and `styles.name` with it.
 */
const styleSheet = [
    `<styleSheet xmlns="${main}"><numFmts count="${formats.length}">`,
    ...formats.map((format, index) => `<numFmt numFmtId="${firstFormat + index}" formatCode="${format}"/>`),
    '</numFmts><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>',
    '<fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills>',
    `<borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="${formats.length + 2}"><xf xfId="0"/>`,
    ...formats.map((_, index) => `<xf numFmtId="${firstFormat + index}" xfId="0" applyNumberFormat="1"/>`),
    '<xf fontId="1" xfId="0" applyFont="1"/></cellXfs></styleSheet>',
].join("");

/**
 * The ids connect the parts: r1 in the workbook leads through its relationships to sheet1.xml.
 * Quotes in names are replaced here because `escapeXml` leaves them, and these names stand in
 * attributes.
 */
function otherParts(sheets: string[]): Record<string, string> {
    return {
        "xl/styles.xml": styleSheet,
        "xl/workbook.xml": `<workbook xmlns="${main}" xmlns:r="${office}"><sheets>${sheets
            .map(
                (name, index) => `<sheet name="${escapeXml(name).replaceAll('"', "&quot;")}" sheetId="${index + 1}" r:id="r${index + 1}"/>`,
            )
            .join("")}</sheets></workbook>`,
        "xl/_rels/workbook.xml.rels": `<Relationships xmlns="${parts}/relationships">${sheets
            .map((_, index) => `<Relationship Id="r${index + 1}" Type="${office}/worksheet" Target="worksheets/sheet${index + 1}.xml"/>`)
            .join("")}<Relationship Id="s" Type="${office}/styles" Target="styles.xml"/></Relationships>`,
        "_rels/.rels": `<Relationships xmlns="${parts}/relationships"><Relationship Id="w" Type="${office}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
        "[Content_Types].xml": `<Types xmlns="${parts}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${type}.sheet.main+xml"/><Override PartName="/xl/styles.xml" ContentType="${type}.styles+xml"/>${sheets
            .map((_, index) => `<Override PartName="/xl/worksheets/sheet${index + 1}.xml" ContentType="${type}.worksheet+xml"/>`)
            .join("")}</Types>`,
    };
}

export interface XlsxFile {
    /** Settles when more rows can be written. When a sheet is full, they continue in another one. */
    rows(rows: Cell[][]): Promise<void>;
    /** Returns the number of values that were too long for a cell. */
    end(): Promise<number>;
}

/** Writes a workbook with one table. Characters that aren't allowed in the name of a sheet are replaced. */
export async function createXlsxFile(file: FileHandle, name: string, engine: EngineId, columns: ResultColumn[]): Promise<XlsxFile> {
    const zip = createZipFile(file);
    // Excel allows 31 units, which leaves four for a suffix such as " 12". Cutting comes first, so
    // that half a surrogate pair left at the end is replaced too. Apostrophes are only forbidden
    // at either end, and a name with nothing left becomes "Result".
    const title =
        name
            .slice(0, longestName)
            .replaceAll(/[[\]:*?/\\\p{Cc}\p{Surrogate}]/gu, " ")
            .replaceAll(/^'|'$/g, " ")
            .trim() || "Result";
    // Some programs can't read cells without a position.
    const places = columns.map((_, index) => `<c r="${letters(index)}`);
    // The cells of the first row, from A1 on. They are built once because every sheet repeats
    // them.
    const names = columns.map((column, index) => `${places[index]}1" ${xlsxName(column.name)}</c>`).join("");
    const sheets: string[] = [];
    let sheet!: ZipEntry;
    let count = 0;
    let tooLong = 0;

    async function begin(): Promise<void> {
        // The name is added first, as the path below uses the new length: the second sheet is
        // "Result 2" in sheet2.xml.
        sheets.push(sheets.length === 0 ? title : `${title} ${sheets.length + 1}`);
        sheet = zip.entry(`xl/worksheets/sheet${sheets.length}.xml`, 1);
        const view =
            '<sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>';
        // A range of columns from 1 to 0 would be invalid, so a result without columns still gets
        // one.
        const widths = `<cols><col min="1" max="${Math.max(1, columns.length)}" width="18" customWidth="1"/></cols>`;
        await sheet.write(
            xml(`<worksheet xmlns="${main}">${view}<sheetFormatPr defaultRowHeight="15"/>${widths}<sheetData><row r="1">${names}</row>`),
        );
        // The heading is row 1 and counts towards the limit, so a sheet has room for 1,048,575
        // rows of the result.
        count = 1;
    }
    async function finish(): Promise<void> {
        // The filter covers the heading and all rows: three columns and ten rows give A1:C11.
        // Without columns there is no last letter to name.
        const all = columns.length > 0 ? `<autoFilter ref="A1:${letters(columns.length - 1)}${count}"/>` : "";
        await sheet.write(`</sheetData>${all}</worksheet>`);
        await sheet.end();
    }

    await begin();
    return {
        async rows(rows) {
            let text = "";
            for (const row of rows) {
                // Each UTF-16 unit takes at most three bytes.
                if (count === mostRows || sheet.size() + text.length * 3 > mostBytes) {
                    // The collected rows are numbered for the old sheet, so they must be written
                    // before it is closed. Until then `size` doesn't include them, which is why
                    // the check adds their length.
                    await sheet.write(text);
                    text = "";
                    await finish();
                    await begin();
                }
                count++;
                text += `<row r="${count}">`;
                for (const [index, value] of row.entries()) {
                    const column = columns[index]!;
                    const shown = fileText(engine, column, value);
                    // NULL gets no cell at all. The cells after it stay in their columns because
                    // each one states its position.
                    if (shown !== null) {
                        text += `${places[index]}${count}" ${xlsxCell(engine, column, shown)}</c>`;
                        // `xlsxCell` shortens such a text, and this count is the only trace of it.
                        tooLong += shown.length > longestText ? 1 : 0;
                    }
                }
                text += "</row>";
            }
            // Waiting here keeps the rows from piling up in memory when the disk is slower than
            // the caller.
            await sheet.write(text);
        },
        async end() {
            await finish();
            // Each entry is ended before the next begins, as the ZIP file requires.
            for (const [path, text] of Object.entries(otherParts(sheets))) {
                const entry = zip.entry(path);
                await entry.write(xml(text));
                await entry.end();
            }
            await zip.end();
            return tooLong;
        },
    };
}
