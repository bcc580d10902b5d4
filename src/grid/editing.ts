// What changes several cells or rows at once, each as one step. Rows that aren't here are read first: a change is kept under
// its row's key, with what stood there before.
import { tableOf } from "./cellSelection.ts";
import { cellsOf, type Value } from "./copiedText.ts";
import type { GridModel } from "./gridModel.ts";
import { rowName } from "./rowChanges.ts";
import { pieces, wholeRows } from "./selectedText.ts";

/** More would fill the list of waiting changes beyond what anybody reads before saving. */
const mostCells = 100_000;

interface NewValue {
    row: number;
    /** By the source's number. */
    column: number;
    value: Value;
}

interface SavedRow {
    key: Value[];
    /** By the source's number. */
    values: Map<number, Value>;
}

function checkCount(count: number, what: string): void {
    if (count > mostCells) {
        const numbers = [count, mostCells].map((number) => number.toLocaleString("en"));
        throw new Error(`${numbers[0]} ${what} are more than the ${numbers[1]} that can wait to be saved. Use a statement of your own.`);
    }
}

/** The rows as the database has them, by their numbers; new ones are left out. */
async function readRows(model: GridModel, numbers: Iterable<number>, columns: number[]): Promise<Map<number, SavedRow>> {
    const found = new Map<number, SavedRow>();
    const rows: { from: number; to: number }[] = [];
    for (const row of [...new Set(numbers)].filter((row) => row < model.savedRowCount).toSorted((a, b) => a - b)) {
        if (rows.at(-1)?.to === row) {
            rows.at(-1)!.to += 1;
        } else {
            rows.push({ from: row, to: row + 1 });
        }
    }
    for (const { first, count, firstColumn, endColumn } of pieces({ rows, columns: [...model.source.key!, ...columns] })) {
        const read = await wholeRows(model.shownRows, first, count, firstColumn, endColumn);
        read.forEach((values, at) => {
            const key = model.source.key!.map((column) => values[column - firstColumn]!);
            if (key.some((value) => value === null)) {
                throw new Error(`Row ${first + at + 1} can't be changed here: its key is NULL, so it can't be told from others.`);
            }
            found.set(first + at, { key, values: new Map(columns.map((column) => [column, values[column - firstColumn]!])) });
        });
    }
    return found;
}

async function setValues(model: GridModel, cells: NewValue[]): Promise<void> {
    const rows = await readRows(
        model,
        cells.map(({ row }) => row),
        [...new Set(cells.map(({ column }) => column))],
    );
    for (const { row, column } of cells) {
        const why = model.source.whyFixed?.(column, !rows.has(row));
        if (why !== undefined) {
            throw new Error(`${model.source.columns[column]!.name} can't be changed: ${why}.`);
        }
    }
    model.changes.setCells(
        cells.map(({ row, column, value: typed }) => {
            const saved = rows.get(row);
            const value = typed === null ? null : (model.source.kept?.(column, typed) ?? typed);
            return saved
                ? { row: rowName(saved.key), key: saved.key, column, before: saved.values.get(column)!, value }
                : { row: model.nameOf(row)!, key: [], column, before: null, value };
        }),
    );
}

/** Gives one value to all chosen cells. */
export async function fill(model: GridModel, value: Value): Promise<void> {
    await model.work("Changing the chosen cells", async () => {
        const tables = model.selection.meant.map((range) => tableOf([range], model.rowCount, model.columns.count)!);
        const count = tables.reduce(
            (sum, { rows, columns }) => sum + rows.reduce((all, { from, to }) => all + to - from, 0) * columns.length,
            0,
        );
        checkCount(count, "cells");
        const cells = tables.flatMap(({ rows, columns }) =>
            rows.flatMap(({ from, to }) =>
                Array.from({ length: to - from }, (_, at) =>
                    columns.map((place) => ({ row: from + at, column: model.columns.order[place]!, value })),
                ),
            ),
        );
        await setValues(model, cells.flat());
    });
}

/** Puts copied cells down from the first chosen one on. A single value goes into all chosen cells; rows that are missing are made. */
export async function paste(model: GridModel, text: string): Promise<void> {
    const given = cellsOf(text);
    if (given.length === 1 && given[0]!.length === 1) {
        await fill(model, given[0]![0]!);
        return;
    }
    await model.work(`Pasting ${given.length.toLocaleString("en")} rows`, async () => {
        const ranges = model.selection.meant;
        const row = ranges.reduce((top, range) => Math.min(top, range.top), Infinity);
        const column = ranges.reduce((left, range) => Math.min(left, range.left), Infinity);
        const width = given.reduce((most, cells) => Math.max(most, cells.length), 0);
        checkCount(given.length * width, "cells");
        if (column + width > model.columns.count) {
            throw new Error(`The copied rows have ${width} columns, and from here on there are only ${model.columns.count - column}.`);
        }
        const cells = given.flatMap((values, down) =>
            values.map((value, right) => ({ row: row + down, column: model.columns.order[column + right]!, value })),
        );
        await model.changes.asOneStep(async () => {
            model.changes.add(Math.max(0, row + given.length - model.rowCount));
            await setValues(model, cells);
        });
    });
}

/** Marks the chosen rows as deleted, or takes the mark away if all have it. */
export async function deleteRows(model: GridModel): Promise<void> {
    await model.work("Marking the chosen rows", async () => {
        const wholeRows = model.selection.meant.map((range) => ({ ...range, left: 0, right: 0 }));
        const { rows } = tableOf(wholeRows, model.rowCount, 1)!;
        checkCount(
            rows.reduce((sum, { from, to }) => sum + to - from, 0),
            "rows",
        );
        const numbers = rows.flatMap(({ from, to }) => Array.from({ length: to - from }, (_, at) => from + at));
        const saved = await readRows(model, numbers, []);
        model.changes.toggleDeleted(
            numbers.map((row) => {
                const { key } = saved.get(row) ?? { key: [] };
                return { row: saved.has(row) ? rowName(key) : model.nameOf(row)!, key };
            }),
        );
    });
}

/** Adds a row behind the last one and goes there. */
export function addRow(model: GridModel): void {
    model.changes.add(1);
    model.choose({ row: model.rowCount - 1, column: model.selection.active.column }, "cell", "new");
}
