/*
 * Starts sorts, filters, searches and edits without waiting for one another and checks which
 * arrangement and which cells they end up applying to. Each test works on a model over 2000
 * generated rows, and awaiting all its requests is what makes the final state safe to compare.
 */
import { expect, test } from "vitest";
import { generatedRows } from "../../tools/gridPage/generatedRows.ts";
import { fill } from "./editing.ts";
import { GridModel } from "./gridModel.ts";

const rowCount = 2000;

function openModel(isComplete: boolean): GridModel {
    const model = new GridModel(generatedRows({ columnCount: 5, delay: 5, rowCount: () => rowCount, changed: new Map(), key: [0] }));
    model.setRowCount(rowCount, isComplete);
    return model;
}

test("a request builds on the previous one, even if its rows haven't arrived yet", async () => {
    const model = openModel(false);
    // Each call records its arrangement before its first await, so the next one reads it through
    // `wanted`. The second sortNext thus finds column 0 ascending and turns it to descending.
    const wishes = [model.filterBy(2, ">= 500000"), model.filterBy(0, "< 100"), model.sortNext(0), model.sortNext(0)];
    // The last rows arrive in the meantime.
    model.setRowCount(rowCount, true);
    await Promise.all(wishes);
    await expect.poll(() => model.busy).toBeUndefined();
    expect(model.order).toEqual([{ column: 0, descending: true }]);
    expect([...model.filters]).toEqual([
        [2, ">= 500000"],
        [0, "< 100"],
    ]);
    await model.unsort(0);
    await model.clearFilters();
    expect([model.isArranged, model.rowCount]).toEqual([false, rowCount]);
});

test("a filter also finds the rows that arrive while it is being applied", async () => {
    let arrived = rowCount / 2;
    const source = generatedRows({ columnCount: 5, delay: 0, rowCount: () => arrived, changed: new Map() });
    const { arrange } = source;
    let areLast = false;
    source.arrange = async (...wanted) => {
        const found = await arrange!(...wanted);
        // Only the first call reports the remaining rows, after its result was computed from 1000.
        // The model then sees that the rows became complete and arranges a second time.
        if (!areLast) {
            areLast = true;
            arrived = rowCount;
            model.setRowCount(rowCount, true);
        }
        return found;
    };
    const model = new GridModel(source);
    model.setRowCount(arrived, false);
    await model.filterBy(0, "> 100");
    // Without that second pass only 900 rows would be found.
    expect(model.rowCount).toBe(rowCount - 100);
});

test("a new order is applied even while something else is waiting for the previous one", async () => {
    const model = openModel(true);
    const copied = model.sortBy(0, false, false).then(() => model.order);
    const search = model.work("Searching", async () => model.order);
    await model.sortBy(0, true, false);
    expect(model.order).toEqual([{ column: 0, descending: true }]);
    // The search was requested before the second sort but must see its order.
    expect(await search).toEqual(model.order);
    await copied;
    expect(model.problem).toBeUndefined();
});

test("a change applies to the cells selected when it was requested, even if they or the selection move in the meantime", async () => {
    const model = openModel(true);
    model.choose({ row: 5, column: 1 }, "cell", "new");
    const works = [model.sortBy(0, true, false), fill(model, "Bonn")];
    model.choose({ row: 6, column: 2 }, "cell", "new");
    await Promise.all(works);
    // Row 5 held key "6" when the fill was requested.
    expect([...model.changes.rows.values()].map(({ key, values }) => [key, [...values]])).toEqual([[["6"], [[1, "Bonn"]]]]);
});
