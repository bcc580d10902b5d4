/*
 * These tests drive a selection through clicks, extensions and row changes, then check the
 * half-open row spans and column lists that the ranges reduce to. Each test builds its own
 * selection, and its steps depend on the ones before, because adding and extending work from the
 * ranges and anchor already there.
 */
import { expect, test } from "vitest";
import { CellSelection, movedRanges, tableOf } from "./cellSelection.ts";

const at = (row: number, column: number): { row: number; column: number } => ({ row, column });
const tableIn = (selection: CellSelection) => tableOf(selection.ranges, 1_000_000, 5);

test("ranges, rows and columns combine into a table", () => {
    const selection = new CellSelection();
    selection.choose(at(2, 1), "cell", "new");
    selection.choose(at(4, 3), "cell", "extend");
    expect(tableIn(selection)).toEqual({ rows: [{ from: 2, to: 5 }], columns: [1, 2, 3] });
    selection.choose(at(9, 3), "cell", "add");
    selection.choose(at(7, 1), "cell", "extend");
    expect(tableIn(selection)).toEqual({
        rows: [
            { from: 2, to: 5 },
            { from: 7, to: 10 },
        ],
        columns: [1, 2, 3],
    });
    // Row 20 would have only column 0 while the other rows have 1 to 3, so no single column list
    // fits.
    selection.choose(at(20, 0), "cell", "add");
    expect(tableIn(selection)).toBeUndefined();

    selection.choose(at(3, 0), "row", "new");
    // Rows 3 and 4 are separate ranges, but they touch at border 4 and merge into one span.
    selection.choose(at(4, 2), "row", "add");
    expect(tableIn(selection)).toEqual({ rows: [{ from: 3, to: 5 }], columns: [0, 1, 2, 3, 4] });
    selection.choose(at(0, 4), "column", "new");
    selection.choose(at(0, 1), "column", "add");
    expect(tableIn(selection)).toEqual({ rows: [{ from: 0, to: 1_000_000 }], columns: [1, 4] });
});

test("clicking a selected cell again with Ctrl deselects it", () => {
    const selection = new CellSelection();
    selection.choose(at(0, 0), "all", "new");
    selection.choose(at(5, 2), "row", "add");
    expect(tableIn(selection)).toEqual({
        rows: [
            { from: 0, to: 5 },
            { from: 6, to: 1_000_000 },
        ],
        columns: [0, 1, 2, 3, 4],
    });
    expect(selection.inRow(5)).toEqual([]);
    expect(selection.active).toEqual(at(5, 2));
});

test("rows that arrive later are part of selected columns, and appear before added rows", () => {
    const selection = new CellSelection();
    selection.choose(at(0, 1), "column", "new");
    // Column 1 already holds this cell, so adding it cuts row 199 out and leaves 0 to 198 and 200
    // to infinity. The endless part then takes in the 100 inserted rows instead of moving down.
    selection.choose(at(199, 1), "cell", "add");
    expect(tableOf(movedRanges(selection.ranges, 200, 100), 300, 5)?.rows).toEqual([
        { from: 0, to: 199 },
        { from: 200, to: 300 },
    ]);
    selection.choose(at(198, 1), "cell", "new");
    selection.choose(at(201, 1), "cell", "extend");
    // The insertion splits rows 198 to 201: 198 and 199 stay, while 200 and 201 become 300 and
    // 301.
    selection.moveRows(200, 100);
    expect([tableIn(selection)?.rows, selection.active.row]).toEqual([
        [
            { from: 198, to: 200 },
            { from: 300, to: 302 },
        ],
        301,
    ]);
    selection.keepWithin(301);
    expect([tableIn(selection)?.rows.at(-1), selection.active.row]).toEqual([{ from: 300, to: 301 }, 300]);
});
