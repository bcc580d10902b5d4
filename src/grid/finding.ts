import type { FoundRow } from "../../backend/sessions/requests.ts";
import { changedRows } from "./changedRows.ts";
import type { Place } from "./cellSelection.ts";
import type { GridModel } from "./gridModel.ts";
import type { GridRows } from "./gridSource.ts";

const cellsAtOnce = 50_000;

/** Searches rows that exist in this form only in the window, so the back end can't search them. */
async function readUntilFound(
    rows: GridRows,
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
        const { rows: read, cut } = await rows.rows(first, count, 0, columnCount);
        signal.throwIfAborted();
        for (const at of backwards ? [...read.keys()].toReversed() : read.keys()) {
            const columns = read[at]!.flatMap((cell, column) => (holds(cell) ? [column] : []));
            for (const [row, column] of cut) {
                if (row === at && !columns.includes(column) && holds(await rows.value(first + at, column))) {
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

/** Stops a grid's current search. */
const searches = new WeakMap<GridModel, AbortController>();

/** Goes to the next cell that contains the search text, in any visible column and all loaded rows. Returns false if there is none. */
export async function findNext(model: GridModel, backwards: boolean): Promise<boolean> {
    const { search, columns, selection, source, rowCount } = model;
    const { active } = selection;
    if (search === "" || rowCount === 0) {
        return false;
    }
    searches.get(model)?.abort();
    const searching = new AbortController();
    searches.set(model, searching);
    const rows = changedRows(model);
    const size = { rowCount, columnCount: source.columns.length };
    const step = backwards ? -1 : 1;

    /** Finds the nearest row with the text in a visible column, and the places of these columns. */
    async function findFrom(from: number, signal: AbortSignal): Promise<{ row: number; places: number[] } | undefined> {
        for (let row = from; row >= 0 && row < rowCount; row += step) {
            const found = await (rows.find
                ? rows.find(search, row, backwards, signal)
                : readUntilFound(rows, size, search, row, backwards, signal));
            if (!found) {
                break;
            }
            const places = found.columns.map((column) => columns.order.indexOf(column)).filter((place) => place >= 0);
            if (places.length > 0) {
                return { row: found.row, places: places.toSorted((one, other) => (one - other) * step) };
            }
            ({ row } = found);
        }
        return undefined;
    }

    async function find(signal: AbortSignal): Promise<Place | undefined> {
        let found = await findFrom(active.row, signal);
        if (found?.row === active.row) {
            const column = found.places.find((place) => (place - active.column) * step > 0);
            if (column !== undefined) {
                return { row: active.row, column };
            }
            found = await findFrom(active.row + step, signal);
        }
        // Wraps around and searches the remaining rows.
        found ??= await findFrom(backwards ? rowCount - 1 : 0, signal);
        return found && { row: found.row, column: found.places[0]! };
    }

    const found = await model.work(`Searching ${rowCount.toLocaleString("en")} rows`, async (signal) => {
        signal.addEventListener("abort", () => searching.abort());
        // A newer search has replaced this one.
        return find(searching.signal).catch((error: unknown) => (searching.signal.aborted ? undefined : Promise.reject(error as Error)));
    });
    // If the user has selected another cell in the meantime, typing must change that one.
    if (found && !searching.signal.aborted && selection.active === active) {
        model.choose(found, "cell", "new");
    }
    return found !== undefined || searching.signal.aborted;
}
