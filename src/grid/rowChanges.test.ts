/*
 * Checks how `RowChanges` merges edits of the same row, and what undo and redo bring back. The
 * tests share one saved row, whose key gives it its name, while added rows have an empty key.
 */
import { expect, test } from "vitest";
import { RowChanges, rowName } from "./rowChanges.ts";

const key = ["7"];
const row = rowName(key);
const cell = (value: string | null, before: string | null = "open") => ({ row, key, column: 2, before, value });

test("a value changed back to the original is no longer a change, and every step can be undone", () => {
    const changes = new RowChanges();
    changes.setCells([cell("shipped")]);
    changes.setCells([cell("returned", "shipped")]);
    // The second edit passes "shipped" as its previous value, but the first recorded original,
    // "open", is kept.
    expect(changes.rows.get(row)).toMatchObject({ key, before: new Map([[2, "open"]]), values: new Map([[2, "returned"]]) });
    changes.toggleDeleted([{ row, key }]);
    changes.undo();
    expect(changes.rows.get(row)!.isDeleted).toBe(false);
    changes.setCells([cell("open", "returned")]);
    expect(changes.rows.size).toBe(0);
    changes.undo();
    changes.undo();
    expect(changes.rows.get(row)!.values).toEqual(new Map([[2, "shipped"]]));
    changes.redo();
    expect(changes.rows.get(row)!.values).toEqual(new Map([[2, "returned"]]));
    changes.undo();
    // A new edit empties the redo history, so the `redo` below has no effect and "lost" stays.
    changes.setCells([cell("lost", "shipped")]);
    changes.redo();
    expect(changes.rows.get(row)!.values).toEqual(new Map([[2, "lost"]]));
});

test("a new row keeps its typed values, and disappears when it is deleted", () => {
    const changes = new RowChanges();
    const [name] = changes.add(2);
    // Null is a typed value and is kept, whereas undefined would remove the column from the
    // changes.
    changes.setCells([{ row: name!, key: [], column: 0, before: null, value: null }]);
    expect(changes.rows.get(name!)!.values).toEqual(new Map([[0, null]]));
    changes.toggleDeleted([{ row: name!, key: [] }]);
    expect(changes.added).toHaveLength(1);
});

test("a task that fails halfway leaves no changes", () => {
    const changes = new RowChanges();
    changes.setCells([cell("shipped")]);
    const failing = (): void =>
        changes.asOneStep(() => {
            changes.add(3);
            throw new Error("no");
        });
    // The error is passed on after the earlier rows and history have been put back.
    expect(failing).toThrow("no");
    expect(changes.added).toEqual([]);
    changes.asOneStep(() => {
        changes.add(1);
        changes.setCells([cell("returned", "shipped")]);
    });
    // One undo takes back both the added row and "returned", leaving the row with its earlier
    // change to "shipped".
    changes.undo();
    expect([...changes.rows.keys()]).toEqual([row]);
});
