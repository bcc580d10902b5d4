import type { FoundRow } from "../../backend/sessions/requests.ts";
import { changedRows } from "./changedRows.ts";
import type { Place } from "./cellSelection.ts";
import type { GridModel } from "./gridModel.ts";
import type { GridRows } from "./gridSource.ts";

const cellsAtOnce = 50_000;

/** Looks through rows that no back end can search as they are shown. */
async function readUntilFound(
    { rows, value }: GridRows,
    { rowCount, columnCount }: { rowCount: number; columnCount: number },
    ...[text, from, backwards, signal]: Parameters<NonNullable<GridRows["find"]>>
): Promise<FoundRow | null> {
    const wanted = text.toLowerCase();
    const holds = (cell: unknown): boolean => typeof cell === "string" && cell.toLowerCase().includes(wanted);
    const atOnce = Math.max(1, Math.floor(cellsAtOnce / columnCount));
    const total = backwards ? from + 1 : rowCount - from;
    for (let done = 0; done < total; done += atOnce) {
        const count = Math.min(atOnce, total - done);
        const first = backwards ? from + 1 - done - count : from + done;
        const { rows: read, cut } = await rows(first, count, 0, columnCount);
        signal.throwIfAborted();
        for (const at of backwards ? [...read.keys()].toReversed() : read.keys()) {
            const columns = read[at]!.flatMap((cell, column) => (holds(cell) ? [column] : []));
            for (const [row, column] of cut) {
                if (row === at && !columns.includes(column) && holds(await value(first + at, column))) {
                    columns.push(column);
                }
            }
            if (columns.length > 0) {
                return { row: first + at, columns };
            }
        }
    }
    return null;
}

/** Goes to the next cell that holds the text looked for, in any column and in all rows; answers whether there is one. */
export async function findNext(model: GridModel, backwards: boolean): Promise<boolean> {
    const { search, columns, selection, rowCount } = model;
    const { active } = selection;
    if (search === "" || rowCount === 0) {
        return false;
    }
    const rows = changedRows(model);
    const size = { rowCount, columnCount: columns.count };
    const found = await model.work(`Searching ${rowCount.toLocaleString("en")} rows`, async (signal): Promise<Place | undefined> => {
        const findFrom = (row: number): Promise<FoundRow | null> =>
            rows.find ? rows.find(search, row, backwards, signal) : readUntilFound(rows, size, search, row, backwards, signal);
        const placesOf = (row: FoundRow): number[] =>
            row.columns.map((column) => columns.order.indexOf(column)).toSorted((one, other) => (backwards ? other - one : one - other));
        const isBeyond = (place: number): boolean => (backwards ? place < active.column : place > active.column);

        let row = await findFrom(active.row);
        if (row?.row === active.row) {
            const column = placesOf(row).find(isBeyond);
            if (column !== undefined) {
                return { row: active.row, column };
            }
            const next = active.row + (backwards ? -1 : 1);
            row = next >= 0 && next < rowCount ? await findFrom(next) : null;
        }
        // From the other end round to where it began.
        row ??= await findFrom(backwards ? rowCount - 1 : 0);
        return row ? { row: row.row, column: placesOf(row)[0]! } : undefined;
    });
    if (found) {
        model.choose(found, "cell", "new");
    }
    return found !== undefined;
}
