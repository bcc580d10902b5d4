/*
 * Tests when the record of a save is removed from disk, and which edited rows can prove that its
 * transaction was committed. The first test works on real files in a temporary folder, which is
 * deleted at the end. The second only compares plain values that it builds itself.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, rmSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createWorkspaceStore } from "../workspace/workspaceStore.ts";
import { rowsToLookFor } from "./lostSave.ts";
import type { RowEdit } from "./requests.ts";
import { SaveNotes } from "./saveNotes.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("only old records of saves that no tab refers to are removed", async () => {
    const workspace = createWorkspaceStore(folder);
    const notes = new SaveNotes(folder);
    // Nothing has been recorded yet. A folder that can't be listed counts as empty, so this call
    // must not fail.
    await notes.removeUnneeded();
    const [recent, needed, unneeded] = [randomUUID(), randomUUID(), randomUUID()];
    for (const id of [recent, needed, unneeded]) {
        await notes.during(id, (note) => note({ saved: ["new 1"] }));
    }
    for (const id of [needed, unneeded]) {
        // Dates the files to 1970, far beyond the seven days for which a record stays in any case.
        // `recent` keeps its real time, so it remains although no tab mentions it.
        utimesSync(join(folder, "saves", `${id}.json`), 0, 0);
    }
    // Closed tabs keep their text until they can't be reopened any more.
    await workspace.writeText("closed", JSON.stringify([{ name: "new 1", save: needed }]));
    await notes.removeUnneeded();
    expect(readdirSync(join(folder, "saves")).toSorted()).toEqual([`${recent}.json`, `${needed}.json`].toSorted());
});

test("only rows that look different after a save can prove that it was committed", () => {
    const column = { type: "text", kind: "text", nullable: true, hasDefault: false, isIndexed: false } as const;
    const columns = ["id", "price", "note"].map((name) => ({ ...column, name }));
    const long = "word ".repeat(200);
    const edits = [
        { name: "gone", does: "delete", key: ["1"], before: {} },
        { name: "replaced", does: "delete", key: ["2"], before: {} },
        { name: "moved", does: "update", key: ["3"], before: { id: "3" } },
        { name: "same", does: "update", key: ["4"], before: { price: "5.00" } },
        { name: "longer", does: "update", key: ["5"], before: { note: long } },
    ].map((edit) => ({ values: {}, ...edit }) as RowEdit);
    // After the save, `moved` has key 2, which `replaced` had before. `same` still shows 5.00, and
    // `longer` shows the first 500 of its 1000 characters, so neither looks different.
    const rows = [
        { name: "moved", values: ["2", "5.00", null], cut: [] },
        { name: "same", values: ["4", "5.00", null], cut: [] },
        { name: "longer", values: ["5", null, long.slice(0, 500)], cut: [] },
    ];
    const keys = new Map(rows.map(({ name, values }) => [name, [values[0]!]]));
    // Filters only the edits. Keys and rows stay complete, so key 2 remains in use even when
    // `moved` isn't among the names.
    const proofOf = (...names: string[]): string[] =>
        rowsToLookFor(
            { columns },
            edits.filter(({ name }) => names.includes(name)),
            keys,
            rows,
        ).map(({ name }) => name);
    expect(proofOf("gone", "replaced", "moved", "same", "longer")).toEqual(["moved"]);
    expect(proofOf("gone", "replaced", "same", "longer")).toEqual(["gone"]);
    expect(proofOf("same", "longer")).toEqual([]);
});
