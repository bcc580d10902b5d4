import type { Cell } from "../sessions/engineSession.ts";
import type { RowWindow } from "../sessions/requests.ts";

/** Provides the rows of a result, while they arrive and as long as the result is kept. */
export interface ResultSource {
    /** Returns rows from `first` on, counted from 0, with the columns from `firstColumn` to `lastColumn` inclusive. */
    window(first: number, count: number, firstColumn: number, lastColumn: number): RowWindow;
    /** Returns the complete value. */
    value(row: number, column: number): Cell;
    /** Returns complete values of these columns, row by row; `to` is exclusive. */
    rows(from: number, to: number, columns: number[]): IterableIterator<Cell[]>;
    close(): void;
}
