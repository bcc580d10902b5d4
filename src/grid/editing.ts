// Changes to several cells or rows at once, each undone in one step. Rows that aren't loaded are read first, because a change is stored
// under its row's key together with the previous values.
import { begunValue } from "../../backend/table-explorer/requests.ts";
import { counted } from "../pieces/shownTimes.ts";
import { tableOf } from "./cellSelection.ts";
import { copiedCells, type Value } from "./copiedText.ts";
import type { GridModel } from "./gridModel.ts";
import { meantRanges } from "./meantRanges.ts";
import { rowName, type AwaitedRow } from "./rowChanges.ts";
import { pieces, wholeRows, type Reading } from "./selectedText.ts";

/** More changes would be impossible to review before saving. */
const mostCells = 100_000;

/** The limit for the previous values of the changed cells. */
const mostCharacters = 100_000_000;

interface NewValue {
    row: number;
    /** The column's number in the source. */
    column: number;
    value: Value;
}

function checkCount(count: number, what: string): void {
    if (count > mostCells) {
        throw new Error(`At most ${mostCells.toLocaleString("en")} ${what} can be changed at once. Use an SQL statement instead.`);
    }
}

/** Returns whether the selected row is gone, and tells the user why nothing is changed in the row that has taken its place. */
export function isLostRow(model: GridModel): boolean {
    if (model.hasLostRow) {
        model.problem = "Nothing was changed, because the selected row is no longer here. Select a cell again.";
        model.changed(0, 0);
    }
    return model.hasLostRow;
}

/**
 * Changes what is selected right now, even if the rows are reordered before they have been read. `read` finds the selected
 * rows, adds them to `found`, and returns a function that changes them.
 */
async function changeChosen(
    model: GridModel,
    what: string,
    read: (found: AwaitedRow[], signal: AbortSignal) => Promise<() => void>,
): Promise<void> {
    if (isLostRow(model)) {
        return;
    }
    const stopped = new AbortController();
    const found: AwaitedRow[] = [];
    model.changes.awaited.add(found);
    const reading = read(found, stopped.signal);
    // `model.work` reports the error.
    reading.catch(() => {});
    await model.work(
        what,
        async (signal) => {
            signal.addEventListener("abort", () => stopped.abort());
            const change = await reading;
            signal.throwIfAborted();
            change();
        },
        "changes",
    );
    model.changes.awaited.delete(found);
}

/** Returns the previous value of a cell if its complete value, which may be a large file, isn't needed for comparisons. */
export const begunCell = ({ columns }: GridModel["source"], column: number, shown: string, length: number): string | undefined =>
    ["binary", "spatial"].includes(columns[column]!.kind) ? begunValue(shown, length) : undefined;

/** Reads rows by their numbers and adds them to `awaited`. */
async function readRows(
    model: GridModel,
    numbers: Iterable<number>,
    columns: number[],
    awaited: AwaitedRow[],
): Promise<Map<number, AwaitedRow>> {
    const found = new Map<number, AwaitedRow>();
    const add = (number: number, row: AwaitedRow): void => {
        found.set(number, row);
        awaited.push(row);
    };
    const rows: { from: number; to: number }[] = [];
    for (const row of [...new Set(numbers)].toSorted((a, b) => a - b)) {
        if (row >= model.savedRowCount) {
            add(row, { name: model.nameOf(row)!, key: [], values: new Map(columns.map((column) => [column, null])) });
        } else if (rows.at(-1)?.to === row) {
            rows.at(-1)!.to += 1;
        } else {
            rows.push({ from: row, to: row + 1 });
        }
    }
    const { shownRows, source, edition } = model;
    const reading: Reading = {
        columns: source.columns,
        ...(source.engine && { engine: source.engine }),
        begun: (column, shown, length) => begunCell(source, column, shown, length),
    };
    const read = { rows, columns: [...new Set([...source.key!, ...columns])] };
    let length = 0;
    for (const piece of pieces(read)) {
        const { first, firstColumn } = piece;
        const values = await wholeRows(shownRows, piece, read.columns, reading);
        // After sorting, `shownRows` is another object. If it is the same object, its rows have been refreshed.
        if (shownRows === model.shownRows && edition !== model.edition) {
            throw new Error("Nothing was changed, because the rows were refreshed in the meantime. Select them again.");
        }
        length += values.reduce(
            (sum, row) => sum + read.columns.reduce((all, column) => all + (row[column - firstColumn]?.length ?? 0), 0),
            0,
        );
        if (length > mostCharacters) {
            throw new Error("These values are too long to keep until the changes are saved. Select fewer rows, or use an SQL statement.");
        }
        values.forEach((values, at) => {
            const key = source.key!.map((column) => values[column - firstColumn]!);
            if (key.some((value) => value === null)) {
                throw new Error(`Row ${first + at + 1} can't be changed here: its key is NULL, so it can't be told apart from other rows.`);
            }
            const own = new Map(columns.map((column) => [column, values[column - firstColumn]!]));
            add(first + at, { name: rowName(key), key, values: own });
        });
    }
    return found;
}

function checkFixed(model: GridModel, cells: readonly NewValue[]): void {
    for (const { row, column } of cells) {
        const why = model.source.whyFixed?.(column, row >= model.savedRowCount);
        if (why !== undefined) {
            throw new Error(`${model.source.columns[column]!.name} can't be changed: ${why}.`);
        }
    }
}

/** Reads the rows that contain the cells. */
async function readCells(model: GridModel, cells: NewValue[], awaited: AwaitedRow[]): Promise<Map<number, AwaitedRow>> {
    checkFixed(model, cells);
    return readRows(
        model,
        cells.map(({ row }) => row),
        [...new Set(cells.map(({ column }) => column))],
        awaited,
    );
}

const setCells = (model: GridModel, cells: NewValue[], rows: ReadonlyMap<number, AwaitedRow>): void =>
    model.changes.setCells(
        cells.map(({ row, column, value: typed }) => {
            const { name, key, values } = rows.get(row)!;
            // Without its number, a copied row gets a new one.
            const isChosen = typed === null && key.length === 0 && model.source.isGiven?.(column);
            const value = isChosen ? undefined : typed === null ? null : (model.source.kept?.(column, typed) ?? typed);
            return { row: name, key, column, before: values.get(column) ?? null, value };
        }),
    );

/** Reports why values can't be changed right now. Operations that are already waiting still run. */
function isLocked(model: GridModel, whyLocked = model.source.whyLocked): boolean {
    if (whyLocked !== undefined) {
        model.problem = `Nothing can be changed now: ${whyLocked}.`;
        model.changed(0, 0);
    }
    return whyLocked !== undefined;
}

const whyNotUndone = ({ source }: GridModel): string | undefined => (source.isSaving ? "the changes are being saved" : source.whyLocked);

/** Whether changes can be undone. If not, the user is told why. */
export const mayUndo = (model: GridModel): boolean => !isLocked(model, whyNotUndone(model));

/** Undoes the latest step, or repeats the one that was undone last. */
export function undo(model: GridModel, repeats = false): void {
    if (mayUndo(model)) {
        model.changes[repeats ? "redo" : "undo"]();
        model.changed();
    }
}

/** Undoes all changes of a row. */
export function takeBack(model: GridModel, name: string): void {
    if (mayUndo(model)) {
        model.changes.forget(name);
        model.changed();
    }
}

/** Sets all selected cells to one value, once `isReady` resolves to true. */
export async function fill(model: GridModel, value: Value, isReady: Promise<boolean> = Promise.resolve(true)): Promise<void> {
    if (isLocked(model)) {
        return;
    }
    const order = [...model.columns.order];
    await changeChosen(model, "Changing the selected cells", async (found, signal) => {
        const ranges = await meantRanges(model, signal, mostCells + 1);
        const tables = ranges.map((range) => tableOf([range], model.rowCount, order.length)!);
        checkCount(
            tables.reduce((sum, { rows, columns }) => sum + rows.reduce((all, { from, to }) => all + to - from, 0) * columns.length, 0),
            "cells",
        );
        const cells = tables.flatMap(({ rows, columns }) =>
            rows.flatMap(({ from, to }) =>
                Array.from({ length: to - from }, (_, at) =>
                    columns.map((place) => ({ row: from + at, column: order[place]!, value })),
                ).flat(),
            ),
        );
        const rows = await readCells(model, cells, found);
        const isMeant = await isReady;
        return () => isMeant && setCells(model, cells, rows);
    });
}

/** Pastes copied cells, starting at the first selected one. A single value goes into all selected cells. Missing rows are added. */
export async function paste(model: GridModel, text: string): Promise<void> {
    const given = copiedCells(text);
    if (given.length === 1 && given[0]!.length === 1) {
        await fill(model, given[0]![0]!);
        return;
    }
    if (isLocked(model)) {
        return;
    }
    const order = [...model.columns.order];
    const ranges = model.selection.meant;
    const row = ranges.reduce((top, range) => Math.min(top, range.top), model.rowCount);
    const width = given.reduce((most, cells) => Math.max(most, cells.length), 0);
    // In a new row, the first column that needs a value is selected. A complete copied row still fits.
    const isWhole = width === order.length && row >= model.savedRowCount;
    const column = isWhole ? 0 : ranges.reduce((left, range) => Math.min(left, range.left), Infinity);
    await changeChosen(model, `Pasting ${counted(given.length)}`, async (found, signal) => {
        checkCount(given.length * width, "cells");
        if (column + width > order.length) {
            throw new Error(`The copied rows have ${width} columns, but there are only ${order.length - column} from here on.`);
        }
        const end = row + given.length;
        if (row < model.savedRowCount) {
            await model.reach(end, signal);
        }
        // A copied row also contains values that the database computes for each new row.
        const isComputed = (cell: NewValue): boolean =>
            width > 1 && cell.row >= model.savedRowCount && model.source.whyFixed?.(cell.column, true) !== undefined;
        const cells = given
            .flatMap((values, down) => values.map((value, right) => ({ row: row + down, column: order[column + right]!, value })))
            .filter((cell) => !isComputed(cell));
        const { rowCount } = model;
        const rows = await readCells(
            model,
            cells.filter((cell) => cell.row < rowCount),
            found,
        );
        checkFixed(model, cells);
        return () =>
            model.changes.asOneStep(() => {
                const added = model.changes.add(Math.max(0, end - rowCount));
                added.forEach((name, at) => rows.set(rowCount + at, { name, key: [], values: new Map() }));
                setCells(model, cells, rows);
            });
    });
}

/** Marks the selected rows as deleted, or removes the mark if all of them have it. */
export async function deleteRows(model: GridModel): Promise<void> {
    // A save that is requested later waits for this and includes it.
    const whyDeleted = whyNotUndone(model);
    await changeChosen(model, "Marking the selected rows", async (found, signal) => {
        const ranges = await meantRanges(model, signal, mostCells + 1);
        const { rows } = tableOf(
            ranges.map((range) => ({ ...range, left: 0, right: 0 })),
            model.rowCount,
            1,
        )!;
        checkCount(
            rows.reduce((sum, { from, to }) => sum + to - from, 0),
            "rows",
        );
        const numbers = rows.flatMap(({ from, to }) => Array.from({ length: to - from }, (_, at) => from + at));
        const read = await readRows(model, numbers, [], found);
        const marked = numbers.map((row) => ({ row: read.get(row)!.name, key: read.get(row)!.key }));
        return () => {
            const hasOthers = marked.some(({ row }) => !model.changes.rows.get(row)?.isDeleted);
            if (hasOthers || whyDeleted === undefined || !isLocked(model, whyDeleted)) {
                model.changes.toggleDeleted(marked);
            }
        };
    });
}

/** Adds a row at the end and goes there: to the current column, or to the first one that needs a value. */
export function addRow(model: GridModel): void {
    const { columns, selection, source } = model;
    const isTyped = (column: number): boolean => !source.isGiven?.(column);
    const was = selection.active.column;
    const place = isTyped(columns.order[was]!) ? was : columns.order.findIndex(isTyped);
    model.changes.add(1);
    model.choose({ row: model.rowCount - 1, column: place < 0 ? was : place }, "cell", "new");
}
