import type { Cell } from "../sessions/engineSession.ts";
import type { RowWindow } from "../sessions/requests.ts";

/** Where the rows of a result come from, while they arrive and for as long as the result is kept. */
export interface ResultSource {
    /** Rows from `first` on, counted from 0, with the columns from `firstColumn` to `lastColumn`, which counts. */
    window(first: number, count: number, firstColumn: number, lastColumn: number): RowWindow;
    /** The whole value. */
    value(row: number, column: number): Cell;
    /** The whole values of these columns, row by row; `to` doesn't count. */
    rows(from: number, to: number, columns: number[]): IterableIterator<Cell[]>;
    close(): void;
}
