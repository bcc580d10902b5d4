// The text format that spreadsheets exchange: one line per row, tabs between cells, and quotation marks around cells that contain any of
// these characters. NULL is written as nothing and an empty text as a pair of quotation marks, so both can be pasted back unchanged.

export type Value = string | null;

function cellText(value: Value): string {
    if (value === null) {
        return "";
    }
    return value === "" || /[\t\r\n"]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value;
}

export const lineText = (values: readonly Value[]): string => values.map(cellText).join("\t");

/**
 * The single cell that was last copied here. The clipboard contains its plain text, as other programs expect. That text alone can't
 * distinguish line ends within a value from rows, or NULL from an empty text.
 */
let copiedCell: { text: string; value: Value } | undefined;

/** Some systems change line ends in the clipboard. */
const withoutReturns = (text: string): string => text.replaceAll("\r\n", "\n");

/** Returns the text for the clipboard. */
export function copyCell(value: Value): string {
    copiedCell = { text: withoutReturns(value ?? ""), value };
    return value ?? "";
}

/** Whether the clipboard's text is that of the single cell copied here. */
export const isCopiedCell = (text: string): boolean => withoutReturns(text) === copiedCell?.text;

/** The cells in the clipboard's text: the single cell copied here, or whatever another program has written. */
export const copiedCells = (text: string): Value[][] => (isCopiedCell(text) ? [[copiedCell!.value]] : cellsOf(text));

/** Parses copied text, from this program or another. */
export function cellsOf(text: string): Value[][] {
    const rows: Value[][] = [[]];
    const cell = /"([^"]*(?:""[^"]*)*)"(?=[\t\r\n]|$)|[^\t\r\n]*/y;
    const end = /\t|\r\n|\r|\n/y;
    for (let at = 0; ; at = end.lastIndex) {
        cell.lastIndex = at;
        const [plain, quoted] = cell.exec(text)!;
        rows.at(-1)!.push(quoted === undefined ? plain || null : quoted.replaceAll('""', '"'));
        end.lastIndex = at + plain.length;
        const [border] = end.exec(text) ?? [];
        if (border === undefined) {
            break;
        }
        if (border !== "\t") {
            rows.push([]);
        }
    }
    // A line end after the last row doesn't start another row.
    if (rows.length > 1 && rows.at(-1)!.length === 1 && rows.at(-1)![0] === null) {
        rows.pop();
    }
    return rows;
}
