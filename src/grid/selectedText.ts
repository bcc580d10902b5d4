import type { Selection } from "../../backend/sessions/requests.ts";
import { lineText, type Value } from "./copiedText.ts";
import type { GridRows } from "./gridSource.ts";
import { hexadecimal } from "./hexadecimal.ts";

/** The back end answers no more than 100,000. */
const cellsAtOnce = 50_000;
/** In characters. Browsers have trouble with a longer text in the clipboard. */
const longest = 200_000_000;

/** Rows of which these columns are whole; each is a list of the columns from `firstColumn` on. `wholeOf` gives what the rows have cut. */
export async function wholeRows(
    source: GridRows,
    { first, count, firstColumn, endColumn }: Piece,
    columns: readonly number[],
    wholeOf: (row: number, column: number, shown: Value, length: number) => Value | ReturnType<GridRows["value"]> = (row, column) =>
        source.value(row, column),
): Promise<Value[][]> {
    const { rows, cut } = await source.rows(first, count, firstColumn, endColumn);
    if (rows.length < count) {
        throw new Error(`Row ${(first + rows.length + 1).toLocaleString("en")} could not be read.`);
    }
    const wanted = new Set(columns);
    for (const [row, column, length] of cut.filter(([, column]) => wanted.has(firstColumn + column))) {
        const value = await wholeOf(first + row, firstColumn + column, rows[row]![column]!, length);
        rows[row]![column] = value instanceof Uint8Array ? hexadecimal(value) : value;
    }
    return rows;
}

interface Piece {
    first: number;
    count: number;
    firstColumn: number;
    endColumn: number;
}

/** Calls for pieces of the given columns and rows, small enough to be asked for at once. */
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

/** Puts the text of cells together in the window: for rows that no back end holds as they are shown. */
export async function selectedText(
    source: GridRows,
    names: readonly string[] | undefined,
    selection: Selection,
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
            throw new Error(`The selection has more than ${longest / 1e6} million characters, too many to be copied. Choose fewer rows.`);
        }
        onPart(part);
    };
    if (names) {
        send([lineText(selection.columns.map((column) => names[column]!))]);
    }
    for (const piece of pieces(selection)) {
        const rows = await wholeRows(source, piece, selection.columns);
        signal.throwIfAborted();
        send(rows.map((row) => lineText(selection.columns.map((column) => row[column - piece.firstColumn]!))));
    }
}
