import type { RowWindow } from "../sessions/requests.ts";
import type { ResultSource } from "./resultSource.ts";

/** The number of rows in the first window. */
export const STS_FIRST_WINDOW_ROWS = 200;

export interface StsResultSource extends ResultSource {
    /** Adds the next of the first rows, in the form in which they are shown. */
    take(rows: RowWindow): void;
}

/** Returns a result's first window from memory as soon as its rows have arrived, and all other rows from `rest`. */
export function createStsResultSource(rest: ResultSource): StsResultSource {
    const first: RowWindow = { rows: [], cut: [] };
    return {
        ...rest,
        take({ rows, cut }) {
            first.rows.push(...rows);
            first.cut.push(...cut);
        },
        window(from, count, firstColumn, lastColumn) {
            if (from + count > first.rows.length) {
                return rest.window(from, count, firstColumn, lastColumn);
            }
            return {
                rows: first.rows.slice(from, from + count).map((row) => row.slice(firstColumn, lastColumn + 1)),
                cut: first.cut.filter(
                    ([row, column]) => row >= from && row < from + count && column >= firstColumn && column <= lastColumn,
                ),
            };
        },
    };
}
