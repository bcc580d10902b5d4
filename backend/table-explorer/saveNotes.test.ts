import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, rmSync, utimesSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createWorkspaceStore } from "../workspace/workspaceStore.ts";
import { rowsToLookFor } from "./lostSave.ts";
import { SaveNotes } from "./saveNotes.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("only old records of saves that no tab refers to are removed", async () => {
    const workspace = createWorkspaceStore(folder);
    const notes = new SaveNotes(folder);
    await notes.removeUnneeded();
    const [recent, needed, unneeded] = [randomUUID(), randomUUID(), randomUUID()];
    for (const id of [recent, needed, unneeded]) {
        await notes.during(id, (note) => note({ saved: ["new 1"] }));
    }
    for (const id of [needed, unneeded]) {
        utimesSync(join(folder, "saves", `${id}.json`), 0, 0);
    }
    // Closed tabs keep their text until they can't be reopened any more.
    await workspace.writeText("closed", JSON.stringify([{ name: "new 1", save: needed }]));
    await notes.removeUnneeded();
    expect(readdirSync(join(folder, "saves")).toSorted()).toEqual([`${recent}.json`, `${needed}.json`].toSorted());
});

test("an update that may have left its row as it was doesn't prove that other rows were deleted", () => {
    const edit = { values: {}, before: {} };
    const edits = [
        { ...edit, name: "gone", does: "delete", key: ["1"] },
        { ...edit, name: "replaced", does: "delete", key: ["2"] },
        { ...edit, name: "changed", does: "update", key: ["3"] },
    ] as const;
    const rows = [{ name: "changed", values: ["2", "5.00"], cut: [] }];
    expect(
        rowsToLookFor(
            edits.map((each) => ({ ...each, key: [...each.key] })),
            new Map([["changed", ["2"]]]),
            rows,
        ),
    ).toEqual([
        { name: "changed", key: ["2"], values: ["2", "5.00"] },
        { name: "gone", key: ["1"], values: undefined },
    ]);
});
