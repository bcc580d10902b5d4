import { expect, test } from "vitest";
import { CellSelection, tableOf } from "./cellSelection.ts";

const at = (row: number, column: number): { row: number; column: number } => ({ row, column });
const tableIn = (selection: CellSelection) => tableOf(selection.ranges, 1_000_000, 5);

test("ranges, rows and columns add up to a table", () => {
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
    selection.choose(at(20, 0), "cell", "add");
    expect(tableIn(selection)).toBeUndefined();

    selection.choose(at(3, 0), "row", "new");
    selection.choose(at(4, 2), "row", "add");
    expect(tableIn(selection)).toEqual({ rows: [{ from: 3, to: 5 }], columns: [0, 1, 2, 3, 4] });
    selection.choose(at(0, 4), "column", "new");
    selection.choose(at(0, 1), "column", "add");
    expect(tableIn(selection)).toEqual({ rows: [{ from: 0, to: 1_000_000 }], columns: [1, 4] });
});

test("what is chosen and clicked again with Ctrl is left out", () => {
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
