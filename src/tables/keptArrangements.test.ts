/*
 * Checks that a table's column layout survives closing and reopening, even if its columns have
 * changed, and that storage stays small. Each test opens models through a helper that also
 * restores the layout, changes them, stores them and opens the same name again. A map replaces the
 * browser's storage and is emptied before each test.
 */
import { beforeEach, expect, test } from "vitest";
import type { TableShape } from "../../backend/table-explorer/requests.ts";
import { arrangeAsLeft, keepArrangement } from "./keptArrangements.ts";
import { TableModel } from "./tableModel.ts";

const kept = new Map<string, string>();
beforeEach(() => {
    kept.clear();
    const storage = { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => kept.set(key, value) };
    Object.assign(globalThis, { localStorage: storage });
});

/**
 * The shape only has what these tests need, hence the cast. Restoring is part of opening, as for a
 * real table.
 */
function open(name: string, ...columns: string[]): TableModel {
    const shape = {
        columns: columns.map((column) => ({ name: column })),
        key: [],
        references: [],
        referencedBy: [],
    } as unknown as TableShape;
    const model = new TableModel("tab", { connection: "shop", schema: "", name }, shape, true, { schema: "", name, filters: {} });
    arrangeAsLeft(model);
    return model;
}
const shown = ({ columns, shape }: TableModel): string[] => columns.order.map((column) => shape.columns[column]!.name);

test("a reopened table has its previous column layout, including columns added or dropped in the meantime", () => {
    const model = open("orders", "id", "customer", "total", "note", "fax");
    model.columns.hide(4);
    model.columns.move(2, 0);
    model.columns.frozen = 1;
    model.columns.setWidths(new Map([[0, 333]]), true);
    keepArrangement(model);

    const later = open("orders", "id", "made", "customer", "fax", "total", "paid");
    // The stored order is total, id, customer, note. "note" is gone and "fax" stays hidden, while
    // "made" goes after "id" and "paid" after "total", their neighbours in the table.
    expect(shown(later)).toEqual(["total", "paid", "id", "made", "customer"]);
    expect([later.columns.frozen, later.columns.width(0), later.columns.isSetByHand(0), later.columns.isSetByHand(1)]).toEqual([
        1,
        333,
        true,
        false,
    ]);
    expect(shown(open("others", "b", "a"))).toEqual(["b", "a"]);
});

test("only differences from the default layout are stored, and only for the last 500 tables", () => {
    keepArrangement(open("plain", "a", "b"));
    // An untouched layout equals the empty default, so nothing is written.
    expect(kept.size).toBe(0);
    // This stores 501 layouts, one more than the limit, so table 0 is dropped and shows both
    // columns again.
    for (let number = 0; number <= 500; number++) {
        const model = open(`table ${number}`, "a", "b");
        model.columns.hide(0);
        keepArrangement(model);
    }
    expect([0, 1, 500].map((number) => shown(open(`table ${number}`, "a", "b")))).toEqual([["a", "b"], ["b"], ["b"]]);
});
