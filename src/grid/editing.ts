// What changes several cells or rows at once, each as one step. Rows that aren't here are read first: a change is kept under
// its row's key, with what stood there before.
import { begunValue } from "../../backend/table-explorer/requests.ts";
import { counted } from "../pieces/shownTimes.ts";
import { tableOf } from "./cellSelection.ts";
import { copiedCells, type Value } from "./copiedText.ts";
import type { GridModel } from "./gridModel.ts";
import { meantRanges } from "./meantRanges.ts";
import { rowName } from "./rowChanges.ts";
import { pieces, wholeRows, type Reading } from "./selectedText.ts";

/** More would fill the list of waiting changes beyond what anybody reads before saving. */
const mostCells = 100_000;

/** Of what stood in the changed cells. */
const mostCharacters = 100_000_000;

interface NewValue {
    row: number;
    /** By the source's number. */
    column: number;
    value: Value;
}

interface ReadRow {
    /** The name under which its changes are kept. */
    name: string;
    /** Nothing for a row that the user has added. */
    key: Value[];
    /** As the database has them, by the source's number. */
    values: Map<number, Value>;
}

function checkCount(count: number, what: string): void {
    if (count > mostCells) {
        throw new Error(
            `These are more than the ${mostCells.toLocaleString("en")} ${what} that can wait to be saved. Use an SQL statement instead.`,
        );
    }
}

/**
 * Changes what is chosen at this moment, though an earlier work may have to end first and leave the rows in another order.
 * `read` finds out which rows those are, and answers what changes them.
 */
async function changeChosen(model: GridModel, what: string, read: (signal: AbortSignal) => Promise<() => unknown>): Promise<void> {
    const stopped = new AbortController();
    const reading = read(stopped.signal);
    // The work tells it.
    reading.catch(() => {});
    await model.work(
        what,
        async (signal) => {
            signal.addEventListener("abort", () => stopped.abort());
            const change = await reading;
            signal.throwIfAborted();
            await change();
        },
        "changes",
    );
}

/** The rows by their numbers. */
async function readRows(model: GridModel, numbers: Iterable<number>, columns: number[]): Promise<Map<number, ReadRow>> {
    const found = new Map<number, ReadRow>();
    const rows: { from: number; to: number }[] = [];
    for (const row of [...new Set(numbers)].toSorted((a, b) => a - b)) {
        if (row >= model.savedRowCount) {
            found.set(row, { name: model.nameOf(row)!, key: [], values: new Map() });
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
        // Its bytes may be those of a large file.
        begun: (column, shown, length) =>
            ["binary", "spatial"].includes(source.columns[column]!.kind) ? begunValue(shown, length) : undefined,
    };
    const read = { rows, columns: [...new Set([...source.key!, ...columns])] };
    let length = 0;
    for (const piece of pieces(read)) {
        const { first, firstColumn } = piece;
        const values = await wholeRows(shownRows, piece, read.columns, reading);
        // Rows in another order are another object. The same one has other rows once they were read anew.
        if (shownRows === model.shownRows && edition !== model.edition) {
            throw new Error("Nothing was changed: other rows have come while these were read. Choose them again.");
        }
        length += values.reduce(
            (sum, row) => sum + read.columns.reduce((all, column) => all + (row[column - firstColumn]?.length ?? 0), 0),
            0,
        );
        if (length > mostCharacters) {
            throw new Error(
                "These values are too long to be kept until the changes are saved. Choose fewer rows, or use a statement of your own.",
            );
        }
        values.forEach((values, at) => {
            const key = source.key!.map((column) => values[column - firstColumn]!);
            if (key.some((value) => value === null)) {
                throw new Error(`Row ${first + at + 1} can't be changed here: its key is NULL, so it can't be told apart from other rows.`);
            }
            const own = new Map(columns.map((column) => [column, values[column - firstColumn]!]));
            found.set(first + at, { name: rowName(key), key, values: own });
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

/** Those rows that hold the cells. */
async function readCells(model: GridModel, cells: NewValue[]): Promise<Map<number, ReadRow>> {
    checkFixed(model, cells);
    return readRows(
        model,
        cells.map(({ row }) => row),
        [...new Set(cells.map(({ column }) => column))],
    );
}

const setCells = (model: GridModel, cells: NewValue[], rows: ReadonlyMap<number, ReadRow>): void =>
    model.changes.setCells(
        cells.map(({ row, column, value: typed }) => {
            const { name, key, values } = rows.get(row)!;
            const value = typed === null ? null : (model.source.kept?.(column, typed) ?? typed);
            return { row: name, key, column, before: values.get(column) ?? null, value };
        }),
    );

/** Tells why no value can be changed just now. What was asked for before that is still done. */
function isLocked(model: GridModel): boolean {
    const { whyLocked } = model.source;
    if (whyLocked !== undefined) {
        model.problem = `Nothing can be changed now: ${whyLocked}.`;
        model.changed(0, 0);
    }
    return whyLocked !== undefined;
}

/** Takes back the latest step. During a save, what it leaves would be saved a second time. */
export function undo(model: GridModel): void {
    if (!isLocked(model)) {
        model.changes.undo();
        model.changed();
    }
}

/** Takes back all changes of a row. */
export function takeBack(model: GridModel, name: string): void {
    if (!isLocked(model)) {
        model.changes.forget(name);
        model.changed();
    }
}

/** Gives one value to all chosen cells. */
export async function fill(model: GridModel, value: Value): Promise<void> {
    if (isLocked(model)) {
        return;
    }
    const order = [...model.columns.order];
    await changeChosen(model, "Changing the chosen cells", async (signal) => {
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
        const rows = await readCells(model, cells);
        return () => setCells(model, cells, rows);
    });
}

/** Puts copied cells down from the first chosen one on. A single value goes into all chosen cells; rows that are missing are made. */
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
    const column = ranges.reduce((left, range) => Math.min(left, range.left), Infinity);
    await changeChosen(model, `Pasting ${counted(given.length)}`, async (signal) => {
        const width = given.reduce((most, cells) => Math.max(most, cells.length), 0);
        checkCount(given.length * width, "cells");
        if (column + width > order.length) {
            throw new Error(`The copied rows have ${width} columns, and from here on there are only ${order.length - column}.`);
        }
        const end = row + given.length;
        if (row < model.savedRowCount) {
            await model.reach(end, signal);
        }
        const cells = given.flatMap((values, down) =>
            values.map((value, right) => ({ row: row + down, column: order[column + right]!, value })),
        );
        const { rowCount } = model;
        const rows = await readCells(
            model,
            cells.filter((cell) => cell.row < rowCount),
        );
        checkFixed(model, cells);
        return () =>
            model.changes.asOneStep(async () => {
                const added = model.changes.add(Math.max(0, end - rowCount));
                added.forEach((name, at) => rows.set(rowCount + at, { name, key: [], values: new Map() }));
                setCells(model, cells, rows);
            });
    });
}

/** Marks the chosen rows as deleted, or takes the mark away if all have it. */
export async function deleteRows(model: GridModel): Promise<void> {
    /** The running save may give them other keys. */
    const saved = model.source.whyLocked === undefined ? undefined : model.changes.rows;
    await changeChosen(model, "Marking the chosen rows", async (signal) => {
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
        const read = await readRows(model, numbers, []);
        if ([...read.values()].some(({ name }) => saved?.has(name))) {
            throw new Error("No row was marked: some of them were just being saved. Choose them again.");
        }
        return () => model.changes.toggleDeleted(numbers.map((row) => ({ row: read.get(row)!.name, key: read.get(row)!.key })));
    });
}

/** Adds a row behind the last one and goes there: to the column in which one was, or to the first that has to be typed. */
export function addRow(model: GridModel): void {
    const { columns, selection, source } = model;
    const isTyped = (column: number): boolean => !source.isGiven?.(column);
    const was = selection.active.column;
    const place = isTyped(columns.order[was]!) ? was : columns.order.findIndex(isTyped);
    model.changes.add(1);
    model.choose({ row: model.rowCount - 1, column: place < 0 ? was : place }, "cell", "new");
}
