import { unpackValues } from "../../backend/sessions/packedValues.ts";
import type { Selection } from "../../backend/sessions/requests.ts";
import { lineText, type Value } from "./copiedText.ts";
import type { GridRows, GridSource } from "./gridSource.ts";
import { hexadecimal } from "./hexadecimal.ts";

/** The back end returns at most 100,000 cells. */
const cellsAtOnce = 50_000;
/** In characters. Browsers have trouble with longer texts in the clipboard. */
const longest = 200_000_000;

/** Up to this many truncated values in a column are requested one by one. If there are more, they are requested together. */
const fewValues = 3;
const valuesTogether = 100;

/** What is known about the columns, and what replaces a long value that isn't read in full. */
export interface Reading extends Pick<GridSource, "columns" | "engine"> {
    begun?: (column: number, shown: string, length: number) => string | undefined;
}

/** Rows with the complete values of these columns. Each row lists its columns from `firstColumn` on. */
export async function wholeRows(
    source: GridRows,
    { first, count, firstColumn, endColumn }: Piece,
    wanted: readonly number[],
    { columns, engine, begun }: Reading,
): Promise<Value[][]> {
    const { rows, cut } = await source.rows(first, count, firstColumn, endColumn);
    if (rows.length < count) {
        throw new Error(`Row ${(first + rows.length + 1).toLocaleString("en")} could not be read.`);
    }
    for (const column of new Set(wanted)) {
        const place = column - firstColumn;
        const missing = cut.flatMap(([row, at, length]) => {
            const known = at === place ? begun?.(column, rows[row]![place]!, length) : undefined;
            if (known !== undefined) {
                rows[row]![place] = known;
            }
            return at === place && known === undefined ? [row] : [];
        });
        // In SQLite, text columns may contain bytes.
        const areTexts = ["text", "json", "xml"].includes(columns[column]!.kind) && engine !== "sqlite";
        const areMany = areTexts && missing.length > fewValues && source.column !== undefined;
        for (let at = 0; at < missing.length;) {
            const row = missing[at]!;
            const values = areMany
                ? unpackValues(await source.column!(column, first + row, Math.min(valuesTogether, count - row)), true)
                : [await source.value(first + row, column)];
            for (; at < missing.length && missing[at]! < row + values.length; at++) {
                const value = values[missing[at]! - row]!;
                rows[missing[at]!]![place] = value instanceof Uint8Array ? hexadecimal(value) : value;
            }
        }
    }
    return rows;
}

interface Piece {
    first: number;
    count: number;
    firstColumn: number;
    endColumn: number;
}

/** Splits the given columns and rows into pieces that are small enough for one request. */
export function* pieces({ rows, columns }: Selection): Generator<Piece> {
    const firstColumn = Math.min(...columns);
    const endColumn = Math.max(...columns) + 1;
    const atOnce = Math.max(1, Math.floor(cellsAtOnce / (endColumn - firstColumn)));
    for (const { from, to } of rows) {
        for (let first = from; first < to; first += atOnce) {
            yield { first, count: Math.min(atOnce, to - first), firstColumn, endColumn };
        }
    }
}

/** Builds the text of the selected cells in the window, for rows that the back end doesn't have in this form. */
export async function selectedText(
    source: GridRows,
    names: readonly string[] | undefined,
    selection: Selection,
    reading: Reading,
    onPart: (part: string) => void,
    signal: AbortSignal,
): Promise<void> {
    let before = "";
    let length = 0;
    const send = (lines: string[]): void => {
        const part = before + lines.join("\n");
        before = "\n";
        length += part.length;
        if (length > longest) {
            throw new Error(`The selection has more than ${longest / 1e6} million characters, too many to copy. Select fewer rows.`);
        }
        onPart(part);
    };
    if (names) {
        send([lineText(selection.columns.map((column) => names[column]!))]);
    }
    for (const piece of pieces(selection)) {
        const rows = await wholeRows(source, piece, selection.columns, reading);
        signal.throwIfAborted();
        send(rows.map((row) => lineText(selection.columns.map((column) => row[column - piece.firstColumn]!))));
    }
}
