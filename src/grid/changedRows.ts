/*
 * Overlays pending edits on the rows read from the grid, so that callers get saved rows and added
 * rows as one sequence. A request is split at the saved row count, the saved part is read, and
 * edits are matched to rows by a name built from their key values.
 */
import type { GridModel } from "./gridModel.ts";
import type { GridRows } from "./gridSource.ts";
import { rowName, type RowChanges } from "./rowChanges.ts";

/** The rows with the user's changes at the time of the call, new rows last. Used for copying and searching. */
export function changedRows(
    { savedRowCount, shownRows, source, changes: now }: GridModel,
    { rows: changes, added: allAdded }: Pick<RowChanges, "rows" | "added"> = now,
): GridRows {
    const key = source.key;
    // Without a key no saved row can be matched to its edits, so the rows pass through as they
    // are.
    if (!key || changes.size === 0) {
        return shownRows;
    }
    return {
        value: (row, column) => shownRows.value(row, column),
        ...(shownRows.column && { column: (column, first, count) => shownRows.column!(column, first, count) }),
        async rows(first, count, firstColumn, endColumn) {
            // The read widens to cover the key columns, even those outside the request. With key
            // column 0 and columns 3 to 5 requested, `from` is 0, and the result is sliced back
            // below.
            const from = Math.min(firstColumn, ...key);
            const end = Math.max(endColumn, ...key.map((column) => column + 1));
            // With 10 saved rows, `first` 8 and `count` 5, this gives 2 saved rows, and the slice
            // of added names below takes the first 3.
            const savedCount = Math.max(0, Math.min(count, savedRowCount - first));
            const read = savedCount > 0 ? await shownRows.rows(first, savedCount, from, end) : { rows: [], cut: [] };
            const ofRow = read.rows.map((values) => changes.get(rowName(key.map((column) => values[column - from]!))));
            const added = allAdded.slice(Math.max(0, first - savedRowCount), Math.max(0, first + count - savedRowCount));
            const empty = Array.from({ length: end - from }, () => null);
            const all = [...read.rows, ...added.map(() => empty)];
            const changeOf = [...ofRow, ...added.map((name) => changes.get(name))];
            return {
                rows: all.map((values, row) =>
                    values.slice(firstColumn - from, endColumn - from).map((value, at) => {
                        // A change to null is a real value, so only undefined falls back to the
                        // value read.
                        const changed = changeOf[row]?.values.get(firstColumn + at);
                        return changed === undefined ? value : changed;
                    }),
                ),
                cut: read.cut
                    .map(([row, column, length]): [number, number, number] => [row, column + from - firstColumn, length])
                    .filter(
                        ([row, column]) =>
                            column >= 0 && column < endColumn - firstColumn && !changeOf[row]?.values.has(firstColumn + column),
                    ),
            };
        },
    };
}
