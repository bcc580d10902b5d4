import { SaxesParser } from "saxes";
import { FileRow, written, type RowTaker } from "./fileRow.ts";
import { numberFormat, sheetCode, sheetTime, type NumberFormat } from "./sheetTimes.ts";
import { unpacked, zipEntries, type ZipEntry } from "./zipEntries.ts";

/** All texts of a workbook are in memory while one of its sheets is read. The limit is in UTF-16 units. */
const mostText = 1_000_000_000;
/** The largest number of columns in a sheet. */
const mostColumns = 16_384;
const mostRows = 1_048_576;

/** Feeds the XML of an entry to a parser and yields the share read so far (0 to 1). */
async function* parse(path: string, entry: ZipEntry | undefined, listen: (parser: SaxesParser) => void): AsyncGenerator<number> {
    if (!entry) {
        return;
    }
    const parser = new SaxesParser();
    parser.on("error", ({ message }) => {
        throw new Error(`This workbook is damaged: ${message}`);
    });
    listen(parser);
    const decoder = new TextDecoder();
    for await (const { bytes, read } of unpacked(path, entry)) {
        parser.write(decoder.decode(bytes, { stream: true }));
        yield read / entry.size;
    }
    parser.close();
}

/** Some programs write texts as CDATA sections. */
function onText(parser: SaxesParser, listen: (piece: string) => void): void {
    parser.on("text", listen);
    parser.on("cdata", listen);
}

/** Characters that XML can't contain are written as "_x000D_". */
const unescaped = (text: string): string =>
    text.includes("_x") ? text.replaceAll(/_x([\da-f]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))) : text;

/** The cell "C7" is in column 2. */
function columnOf(place: string): number {
    let column = 0;
    for (let at = 0; at < place.length && place.charCodeAt(at) >= 65; at++) {
        column = column * 26 + (place.charCodeAt(at) & 31);
    }
    return Math.min(column, mostColumns) - 1;
}

/** Spreadsheets store 4.1 as 4.0999999999999996 and show the shortest text for the same number. */
const longestShown = 15;
function numberText(text: string): string {
    const isLong = text.length > longestShown && text.includes(".");
    const short = isLong ? String(Number(text)) : text;
    return short === "NaN" ? text : short;
}

export interface Workbook {
    sheets: string[];
    /** The sheets in the order in which the user most likely wants them: first the one last looked at, and the hidden ones last. */
    likely: string[];
    /** Passes the rows of a sheet to `take` and yields the share read so far (0 to 1). */
    rows(sheet: string, take: RowTaker): AsyncGenerator<number>;
}

/** The parts of a workbook that all sheets need. */
class Parts {
    /** The path of each sheet's cells. */
    readonly sheets = new Map<string, string>();
    readonly hidden = new Set<string>();
    /** The number of the sheet that was shown when the workbook was saved. */
    shown = 0;
    readonly formats: NumberFormat[] = [];
    readonly texts: string[] = [];
    isFrom1904 = false;
    /** Whether LibreOffice has saved the workbook. */
    isFromCalc = false;

    private readonly path: string;
    private readonly entries: ReadonlyMap<string, ZipEntry>;

    constructor(path: string, entries: ReadonlyMap<string, ZipEntry>) {
        this.path = path;
        this.entries = entries;
    }

    private async parseAll(name: string, listen: (parser: SaxesParser) => void): Promise<void> {
        for await (const _ of parse(this.path, this.entries.get(name), listen)) {
            // The parser's listeners receive everything.
        }
    }

    async readSheets(): Promise<void> {
        const targets = new Map<string, string>();
        await this.parseAll("xl/_rels/workbook.xml.rels", (parser) =>
            parser.on("opentag", ({ attributes }) => {
                const target = String(attributes["Target"]);
                targets.set(String(attributes["Id"]), target.startsWith("/") ? target.slice(1) : `xl/${target}`);
            }),
        );
        await this.parseAll("xl/workbook.xml", (parser) =>
            parser.on("opentag", ({ name, attributes }) => {
                if (localName(name) === "sheet") {
                    const id = Object.entries(attributes).find(([key]) => key.endsWith(":id"))?.[1];
                    this.sheets.set(String(attributes["name"]), targets.get(String(id)) ?? "");
                    if (/hidden/i.test(String(attributes["state"]))) {
                        this.hidden.add(String(attributes["name"]));
                    }
                } else if (localName(name) === "workbookView") {
                    this.shown = Number(attributes["activeTab"] ?? 0);
                } else if (localName(name) === "fileVersion") {
                    this.isFromCalc = attributes["appName"] === "Calc";
                } else if (localName(name) === "workbookPr") {
                    this.isFrom1904 = /^(?:1|true)$/.test(String(attributes["date1904"]));
                }
            }),
        );
    }

    async readFormats(): Promise<void> {
        const codes = new Map<number, string>();
        let isOfCells = false;
        await this.parseAll("xl/styles.xml", (parser) => {
            parser.on("opentag", ({ name, attributes }) => {
                const tag = localName(name);
                isOfCells ||= tag === "cellXfs";
                if (tag === "numFmt") {
                    codes.set(Number(attributes["numFmtId"]), String(attributes["formatCode"]));
                } else if (tag === "xf" && isOfCells) {
                    const id = Number(attributes["numFmtId"] ?? 0);
                    this.formats.push(numberFormat(id, codes.get(id)));
                }
            });
            parser.on("closetag", ({ name }) => {
                isOfCells &&= localName(name) !== "cellXfs";
            });
        });
    }

    async readTexts(): Promise<void> {
        let text = "";
        let length = 0;
        let isSound = false;
        let isText = false;
        await this.parseAll("xl/sharedStrings.xml", (parser) => {
            parser.on("opentag", ({ name }) => {
                const tag = localName(name);
                isSound ||= tag === "rPh";
                isText = tag === "t" && !isSound;
                text = tag === "si" ? "" : text;
            });
            onText(parser, (piece) => {
                text += isText ? piece : "";
            });
            parser.on("closetag", ({ name }) => {
                const tag = localName(name);
                isText = false;
                isSound &&= tag !== "rPh";
                if (tag === "si") {
                    length += text.length;
                    if (length > mostText) {
                        throw new Error("This workbook has more text than fits in memory. Save the sheet as CSV and import that.");
                    }
                    this.texts.push(unescaped(text));
                }
            });
        });
    }
}

/** Some programs write all names with a prefix. */
const localName = (name: string): string => (name.includes(":") ? name.slice(name.indexOf(":") + 1) : name);

/** Builds rows from what the parser finds in a sheet. Empty cells and rows may be missing in the XML. */
class SheetRows {
    private readonly parts: Parts;
    private readonly take: RowTaker;
    private readonly row = new FileRow();
    private text = "";
    private column = -1;
    private type = "";
    private style = 0;
    private value = "";
    private isValue = false;
    private formula = "";
    private isFormula = false;

    constructor(parts: Parts, take: RowTaker) {
        this.parts = parts;
        this.take = take;
    }

    listen(parser: SaxesParser): void {
        parser.on("opentag", ({ name, attributes }) => {
            const tag = localName(name);
            if (tag === "c") {
                const place = attributes["r"];
                this.column = place === undefined ? this.column + 1 : columnOf(place as string);
                this.type = (attributes["t"] as string | undefined) ?? "n";
                this.style = Number(attributes["s"] ?? 0);
                this.value = "";
                this.formula = "";
            } else if (tag === "row") {
                this.row.line = Math.min(Number(attributes["r"] ?? this.row.line + 1), mostRows);
                this.row.count = 0;
                this.column = -1;
                this.text = "";
            }
            this.isValue = tag === "v" || tag === "t";
            this.isFormula = tag === "f";
        });
        onText(parser, (piece) => {
            this.value += this.isValue ? piece : "";
            this.formula += this.isFormula ? piece : "";
        });
        parser.on("closetag", ({ name }) => {
            const tag = localName(name);
            this.isValue = false;
            this.isFormula = false;
            if (tag === "c") {
                this.cell();
            } else if (tag === "row" && this.row.how.subarray(0, this.row.count).some((how) => how !== written.nothing)) {
                // A cell may exist only for its colour or border.
                this.row.text = this.text;
                this.take.row(this.row);
            }
        });
    }

    private cell(): void {
        const { row, column, type, value } = this;
        const { parts } = this;
        switch (type) {
            case "s":
                this.add(parts.texts[Number(value)] ?? "", written.quoted);
                break;
            case "inlineStr":
            case "str":
                this.add(unescaped(value), written.quoted);
                break;
            case "b":
                this.add(value === "1" ? "true" : "false", written.plain);
                break;
            case "n":
                if (value === "" && this.formula !== "") {
                    // Only a spreadsheet program calculates the result. Without this text, the value would look empty.
                    this.add(`=${this.formula}`, written.quoted);
                } else {
                    this.add(value === "" ? "" : this.numberText(value), written.plain);
                }
                break;
            default:
                // Dates in ISO format, and errors such as #N/A.
                this.add(value.replace(/^(\d{4}-\d\d-\d\d)T/, "$1 "), written.plain);
        }
        row.count = Math.max(row.count, column + 1);
    }

    /** Returns a number, a date or a code as the cell shows it. */
    private numberText(value: string): string {
        const format = this.parts.formats[this.style] ?? "number";
        return format === "number"
            ? numberText(value)
            : typeof format === "object"
              ? sheetCode(value, format.code)
              : sheetTime(value, format, this.parts);
    }

    private add(value: string, how: number): void {
        const { row, column } = this;
        for (let before = row.count; before < column; before++) {
            row.set(before, 0, 0, written.nothing);
        }
        const from = this.text.length;
        this.text += value;
        row.set(column, from, this.text.length, value === "" && how === written.plain ? written.nothing : how);
    }
}

/** Opens a workbook in Excel's format since 2007. */
export async function openWorkbook(path: string): Promise<Workbook> {
    const entries = await zipEntries(path);
    const parts = new Parts(path, entries);
    await parts.readSheets();
    if (parts.sheets.size === 0) {
        throw new Error("This file has no sheets. If it isn't an XLSX workbook, save it as XLSX or CSV and import that.");
    }
    let reading: Promise<void> | undefined;
    const sheets = [...parts.sheets.keys()];
    const shown = sheets[parts.shown];
    const rank = (sheet: string): number => (parts.hidden.has(sheet) ? 2 : sheet === shown ? 0 : 1);
    return {
        sheets,
        likely: sheets.toSorted((one, other) => rank(one) - rank(other)),
        async *rows(sheet, take) {
            const entry = parts.sheets.get(sheet);
            if (entry === undefined) {
                throw new Error(`This workbook has no sheet "${sheet}".`);
            }
            await (reading ??= parts.readFormats().then(() => parts.readTexts()));
            const rows = new SheetRows(parts, take);
            yield* parse(path, entries.get(entry), (parser) => rows.listen(parser));
        },
    };
}
