// The text that spreadsheets exchange: a line for each row, tabs between its cells, and quotation marks around a cell that
// holds either or such a mark. A NULL is nothing at all, an empty text a pair of marks, so that both come back as they were.

export type Value = string | null;

function cellText(value: Value): string {
    if (value === null) {
        return "";
    }
    return value === "" || /[\t\r\n"]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value;
}

export const lineText = (values: readonly Value[]): string => values.map(cellText).join("\t");

/**
 * The single cell that was copied here last. The clipboard has its plain text, as other programs want it, which alone doesn't
 * tell line ends within a value from rows, or nothing from an empty text.
 */
let copiedCell: { text: string; value: Value } | undefined;

/** Some systems have line ends of their own in the clipboard. */
const withoutReturns = (text: string): string => text.replaceAll("\r\n", "\n");

/** Answers the text for the clipboard. */
export function copyCell(value: Value): string {
    copiedCell = { text: withoutReturns(value ?? ""), value };
    return value ?? "";
}

/** The cells in the clipboard's text: the one cell that was copied here, or what another program has written. */
export const copiedCells = (text: string): Value[][] => (withoutReturns(text) === copiedCell?.text ? [[copiedCell.value]] : cellsOf(text));

/** The cells of a copied text, from this program or another. */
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
    // A line end behind the last row begins no further one.
    if (rows.length > 1 && rows.at(-1)!.length === 1 && rows.at(-1)![0] === null) {
        rows.pop();
    }
    return rows;
}
