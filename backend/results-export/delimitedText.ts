import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { isSheetNumber } from "./numberDigits.ts";
import { spatialText } from "./spatialText.ts";
import type { TextResult, TextWriter } from "./textWriter.ts";

const quoted = (text: string): string => `"${text.replaceAll('"', '""')}"`;

/** MySQL reads the bits of a bit column as a number, and so does an import. */
export const bitNumber = (engine: TextResult["engine"], { type }: ResultColumn, value: Uint8Array): string | undefined =>
    engine === "mysql" && type.startsWith("bit(") ? String(BigInt(`0x0${Buffer.from(value).toString("hex")}`)) : undefined;

/** Converts a value to readable text. Null stays null. */
export function plainText(engine: TextResult["engine"], column: ResultColumn, value: Cell): string | null {
    if (!(value instanceof Uint8Array)) {
        return value;
    }
    const shape = column.kind === "spatial" ? spatialText(engine, column, value)?.wkt : undefined;
    return shape ?? Buffer.from(value).toString("hex");
}

/** Converts a value to the text that an import reads. The clipboard has bits as the grid's cells accept them. */
export const fileText = (engine: TextResult["engine"], column: ResultColumn, value: Cell): string | null =>
    (value instanceof Uint8Array ? bitNumber(engine, column, value) : undefined) ?? plainText(engine, column, value);

/** SQL Server writes all decimal places of a second. Excel shows a day with them as 00:00.0. */
const withoutZeros = ({ kind }: ResultColumn, text: string): string =>
    kind === "time" || kind === "timestamp" ? text.replace(/(?<=:\d\d)\.0+$/, "") : text;

const tabbedCell = (text: string | null): string => (text !== null && /[\t\n\r"]/.test(text) ? quoted(text) : (text ?? ""));

/** The format that spreadsheets accept from the clipboard. */
export function tabbedText({ columns, engine, withNames }: TextResult): TextWriter {
    return {
        begin: withNames ? columns.map(({ name }) => tabbedCell(name)).join("\t") : "",
        row(cells, before) {
            const texts = cells.map((value, at) => {
                const text = plainText(engine, columns[at]!, value);
                return tabbedCell(text && withoutZeros(columns[at]!, text));
            });
            return (before > 0 || withNames ? "\n" : "") + texts.join("\t");
        },
        end: () => "",
    };
}

/** NULL is written as nothing, and an empty text as two quotes. */
const csvCell = (text: string | null): string => (text === null ? "" : text === "" || /[",\n\r]|^\s|\s$/.test(text) ? quoted(text) : text);

export const csvLine = (cells: readonly (string | null)[]): string => `${cells.map(csvCell).join()}\r\n`;

export function csvText({ columns, engine, withNames }: TextResult): TextWriter {
    return {
        begin: withNames ? csvLine(columns.map(({ name }) => name)) : "",
        row: (cells) => csvLine(cells.map((value, at) => fileText(engine, columns[at]!, value))),
        end: () => "",
    };
}

/** Excel doesn't accept longer texts in a formula. */
const longestInFormula = 255;
/** Longer texts don't look like dates. */
const longestDate = 40;

let months: ReadonlySet<string> | undefined;

/** The first letters of the months' names: Excel converts "MAR 1" to a day, but not "Row 1". Built on first use, because it takes 30 ms. */
const monthBeginnings = (): ReadonlySet<string> =>
    (months ??= new Set(
        ["cs", "da", "de", "en", "es", "fi", "fr", "hu", "it", "nl", "pl", "pt", "sv", "tr"].flatMap((language) => {
            const { format } = new Intl.DateTimeFormat(language, { month: "long" });
            return Array.from({ length: 12 }, (_, month) =>
                format(new Date(2000, month, 15))
                    .slice(0, 3)
                    .toLowerCase(),
            );
        }),
    ));

/** Whether Excel would read a text as a number, a date or a formula, and so change or execute it. */
function isChanged(text: string): boolean {
    if (/^\s*[-+=@]/.test(text) || /^(?:true|false|wahr|falsch|vrai|faux|verdadero|falso|vero)$/i.test(text)) {
        return true;
    }
    const words = text.length > longestDate || !/\d/.test(text) ? undefined : (text.match(/\p{L}+/gu) ?? []);
    return words
        ? words.every((word) => /^(?:e|[ap]m?)$/i.test(word) || monthBeginnings().has(word.slice(0, 3).toLowerCase()))
        : /^[\d.,]+$/.test(text);
}

/** Whether Excel understands a date or a boolean as what it is. */
const isPlain = ({ kind }: ResultColumn, text: string): boolean =>
    (kind === "date" && /^\d{4}-\d\d-\d\d$/.test(text)) || (kind === "boolean" && /^(?:true|false)$/i.test(text));

/**
 * For Excel, which guesses the type of each text. Where numbers are written with a comma, it expects one, and semicolons between the cells.
 */
export function excelCsvText({ columns, engine, withNames }: TextResult, decimalComma: boolean): TextWriter {
    const separator = decimalComma ? ";" : ",";
    const cell = (text: string): string => (text.includes(separator) || /["\n\r]/.test(text) ? quoted(text) : text);
    const untouched = (text: string): string => cell(text.length <= longestInFormula ? `=${quoted(text)}` : `'${text}`);
    const write = (column: ResultColumn, value: Cell): string => {
        const text = fileText(engine, column, value);
        if (text === null || text === "") {
            return "";
        }
        switch (column.kind) {
            case "integer":
            case "number":
                return isSheetNumber(engine, column, text) ? cell(decimalComma ? text.replace(".", ",") : text) : untouched(text);
            case "time":
            case "timestamp": {
                const whole = withoutZeros(column, text);
                return /^(?:\d{4}-\d\d-\d\d )?[012]\d:\d\d(?::\d\d)?$/.test(whole) ? whole : untouched(text);
            }
            default:
                // SQLite allows any text in these columns.
                return isPlain(column, text) || !isChanged(text) ? cell(text) : untouched(text);
        }
    };
    return {
        // Without a byte order mark, Excel reads the file in the system's old encoding.
        begin: `\uFEFF${withNames ? `${columns.map(({ name }) => (isChanged(name) ? untouched(name) : cell(name))).join(separator)}\r\n` : ""}`,
        row: (cells) => `${cells.map((value, at) => write(columns[at]!, value)).join(separator)}\r\n`,
        end: () => "",
    };
}
