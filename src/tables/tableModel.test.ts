// Tests changes to a table's rows with a real back end and without a window.
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { Target } from "../../backend/connections/savedConnection.ts";
import { createFileProcess } from "../../backend/files/fileProcess.ts";
import { createMetaInfoStore } from "../../backend/metaInfo/metaInfoStore.ts";
import { createProcesses } from "../../backend/processes/processes.ts";
import { createSchemaAnnotationStore } from "../../backend/schema-overview/schemaAnnotations.ts";
import { createSessions } from "../../backend/sessions/sessions.ts";
import { registerTableExplorerIpcHandlers } from "../../backend/table-explorer/ipcHandlers.ts";
import { SaveNotes } from "../../backend/table-explorer/saveNotes.ts";
import { createTableExplorer } from "../../backend/table-explorer/tableExplorer.ts";
import { registerWorkspaceIpcHandlers } from "../../backend/workspace/ipcHandlers.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { remove } from "../../tools/systems.ts";
import { backend } from "../backend/index.ts";
import { tableOf } from "../grid/cellSelection.ts";
import { copySelection } from "../grid/copying.ts";
import { addRow, deleteRows, fill, paste, undo } from "../grid/editing.ts";
import { findNext } from "../grid/finding.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { loadWorkspace, openTab, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { keepChanges, keptChanges } from "./keptChanges.ts";
import { laterFill } from "./laterFill.ts";
import { modelInFront, openTable, refreshTabsOf } from "./openTables.ts";
import { conflictsIn, keepMine, saveChanges } from "./pendingChanges.ts";
import { activeRow } from "./references.ts";
import { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";

// Vitest moves these calls above the imports, so the imported modules get the mocks as well.
// Without a prepared answer `ask` returns undefined, and `tell` just records its arguments for a
// later expectation.
vi.mock("../pieces/questions.tsx", () => ({ ask: vi.fn() }));
vi.mock("../pieces/toasts.tsx", () => ({ tell: vi.fn() }));

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const file = join(folder, "shop.db");
const processes = createProcesses(processProgram);
/**
 * Whatever id is asked for, the target is the same SQLite file. That is why the tests can name the
 * connection "shop" without saving one first.
 */
const targetOf = async (id: string): Promise<Target> => ({ connection: { id, name: id, engine: "sqlite", file }, secrets: {} });
const sessions = createSessions({ processes, home: join(folder, "results"), targetOf });
const metaInfo = createMetaInfoStore(join(folder, "metaInfo"), processes, targetOf);
let end: () => Promise<void>;
let clipboard = "";

class ClipboardItem {
    public readonly data: Record<string, Promise<Blob>>;

    public constructor(data: Record<string, Promise<Blob>>) {
        this.data = data;
    }
}

/**
 * The item holds promises of blobs, so `clipboard` changes once the text of a copy has been
 * produced. A test that reads it must wait for the copy first.
 */
async function keepText([item]: ClipboardItem[]): Promise<void> {
    clipboard = await (await item!.data["text/plain"]!).text();
}

/**
 * Opens the file separately for one call, so it sees what has been committed and not the unsaved
 * changes of a model. Text that begins with a lower-case "select" returns rows. Anything else is
 * executed, may contain several statements and returns an empty array.
 */
function sql(text: string): Record<string, unknown>[] {
    const database = new DatabaseSync(file);
    const rows = text.startsWith("select") ? (database.prepare(text).all() as Record<string, unknown>[]) : (database.exec(text), []);
    database.close();
    return rows.map((row) => ({ ...row }));
}

beforeAll(async () => {
    const explorer = createTableExplorer({
        saves: new SaveNotes(folder),
        processes,
        files: createFileProcess(processes),
        open: sessions.open,
        targetOf,
        metaInfo,
        annotations: createSchemaAnnotationStore(folder),
    });
    end = await openBackend(backend, (ipc) => {
        registerWorkspaceIpcHandlers(ipc, folder);
        registerTableExplorerIpcHandlers(ipc, explorer);
    });
    await loadWorkspace({ kind: "script", state: null });
    Object.defineProperty(globalThis, "navigator", { value: { clipboard: { write: keepText } }, configurable: true });
    Object.assign(globalThis, { ClipboardItem });
    // With `id` in front, c0 to c39 are the table's columns 1 to 40, so the filled c39 is column
    // 40. The search test depends on this number.
    const columns = Array.from({ length: 40 }, (_, at) => `c${at} text`).join(", ");
    sql(`create table wide (id integer primary key, ${columns}); insert into wide (id, c39) values (1, 'last')`);
});
// Each test gets ids 1 to 1000 with `n` equal to the id and names from "name 0001" to "name 1000".
// The note is "x", except in every twentieth row: row 20 has 700 times "y" followed by "20".
// Tables created inside the tests aren't dropped here, so their names must differ.
beforeEach(() => {
    sql(`drop table if exists many; create table many (id integer primary key, name text, note text, n int);
        insert into many with recursive r(i) as (select 1 union all select i + 1 from r where i < 1000)
            select i, printf('name %04d', i), iif(i % 20, 'x', printf('%.700c', 'y') || i), i from r`);
});
// The folder contains the database, the results and the notes about saves, so it is removed after
// the sessions and processes that may still use these files have ended.
afterAll(async () => {
    await end();
    await sessions.end();
    await processes.end();
    remove(folder);
});

/**
 * `meanwhile` runs after the first read has been started and before its rows are awaited, which
 * lets a test change a model that is still empty. Two calls for the same table return independent
 * models with their own selection and unsaved changes.
 */
async function open(name: string, order: { column: string }[] = [], meanwhile?: (model: TableModel) => void): Promise<TableModel> {
    const place = { connection: "shop", schema: "", name };
    const shape = await tableRequests.shape("tab", place, true);
    const model = new TableModel("tab", place, shape, true, { schema: "", name, filters: {}, order });
    const reading = model.refresh();
    meanwhile?.(model);
    await reading;
    return model;
}

test("selecting all rows includes rows on pages that haven't been loaded yet", async () => {
    const model = await open("many");
    expect([model.savedRowCount, model.isComplete]).toEqual([200, false]);
    model.choose({ row: 0, column: 0 }, "all", "new");
    // The copy isn't awaited here, because the fill below has to happen while the copy still needs
    // the 800 rows that aren't loaded.
    const copied = copySelection(model, false);
    // Cells cleared during the copy are copied with their previous values.
    await fill(model, "gone");
    await copied;
    expect([clipboard.split("\n").length, clipboard.includes("gone")]).toEqual([1000, false]);
    // Index 979 is id 980, a multiple of 20, so this line also proves that a long note from a page
    // loaded for the copy arrives in full.
    expect(clipboard.split("\n")[979]).toBe(`980\tname 0980\t${"y".repeat(700)}980\t980`);

    const pasted = await open("many");
    pasted.choose({ row: 0, column: 1 }, "cell", "new");
    await paste(pasted, Array.from({ length: 300 }, (_, at) => `p${at}\tq`).join("\n"));
    expect(pasted.problem).toBeUndefined();
    expect([...pasted.changes.rows.values()].filter(({ isNew }) => isNew)).toEqual([]);
    expect(await saveChanges("tab", pasted)).toBe(true);
    expect(sql("select count(*) as changed, count(distinct name) as names from many where note = 'q'")).toEqual([
        { changed: 300, names: 300 },
    ]);

    const emptied = await open("many");
    emptied.choose({ row: 0, column: 3 }, "column", "new");
    await fill(emptied, null);
    // This deletion stays an unsaved change in a model of its own. The save below concerns
    // `emptied` alone.
    await deleteRows(await open("many"));
    expect(await saveChanges("tab", emptied)).toBe(true);
    expect(sql("select count(*) as others from many where n is not null")).toEqual([{ others: 0 }]);
});

test("a value copied from one cell is pasted into one cell, whatever it contains", async () => {
    const values = ["two\nlines", "a\tb", '"quoted"', "", "one\r\ntwo\r"];
    // The five values go to ids 1 to 5. Id 6 matches no branch of the `case`, so its note becomes
    // NULL, and that is the sixth value copied below.
    sql(`update many set note = case id ${values.map((value, at) => `when ${at + 1} then '${value}'`).join(" ")} end where id < 7`);
    const model = await open("many");
    for (const row of [...values.keys(), values.length]) {
        model.choose({ row, column: 2 }, "cell", "new");
        await copySelection(model, false);
        model.choose({ row: row + 10, column: 2 }, "cell", "new");
        // Line breaks arrive as \r\n, as from a clipboard that converts them. The saved value must
        // still be the original, so "two\nlines" has to keep its single \n. Rows 0 to 5 are pasted
        // into rows 10 to 15, which are ids 11 to 16, and id 17 must keep its "x".
        await paste(model, clipboard.replaceAll(/\r?\n/g, "\r\n"));
    }
    // A NULL at the end of a column is pasted, too.
    model.choose({ row: 3, column: 2 }, "cell", "new");
    // Selects rows 3 to 5: the empty text, the text with mixed line breaks and the NULL. They go
    // to ids 21 to 23, and id 24 shows that nothing is written below them.
    model.choose({ row: values.length, column: 2 }, "cell", "extend");
    await copySelection(model, false);
    model.choose({ row: 20, column: 2 }, "cell", "new");
    await paste(model, clipboard);
    expect(await saveChanges("tab", model)).toBe(true);
    expect(sql("select note from many where id > 10 and id < 18").map(({ note }) => note)).toEqual([...values, null, "x"]);
    expect(sql("select note from many where id > 20 and id < 25").map(({ note }) => note)).toEqual([...values.slice(3), null, "x"]);
});

test("later rows appear before new ones, and pasting after the last row leaves no empty rows", async () => {
    const model = await open("many");
    // The new rows follow the 200 loaded ones at positions 200 and 201. Loading another page moves
    // them to 400 and 401, and the selection has to follow the second one by its name instead of
    // keeping its number.
    model.changes.add(2);
    model.choose({ row: 201, column: 1 }, "cell", "new");
    const name = model.nameOf(201);
    await model.more();
    expect([model.savedRowCount, model.nameOf(model.selection.active.row)]).toEqual([400, name]);
    await paste(model, "a\tb\nc\td");
    // The first new row stays empty, the selected second one takes the first line, and a third row
    // is added for the second line.
    expect([...model.changes.rows.values()].map(({ values }) => values.size)).toEqual([0, 2, 2]);
    // The first undo takes back the paste, the second one the two added rows. The selected row is
    // gone then, and the next paste starts at the last loaded row, id 400.
    model.changes.undo();
    model.changes.undo();
    model.changed();
    await paste(model, "a\tb\nc\td");
    // The table has more rows after the loaded ones.
    expect([...model.changes.rows.values()].map(({ key }) => key)).toEqual([["400"], ["401"]]);
    model.changes.clear();
    while (!model.isComplete) {
        await model.more();
    }
    model.choose({ row: 999, column: 1 }, "cell", "new");
    // All 1000 rows are loaded now, so the first line changes id 1000, and the second has no
    // existing row left and adds one.
    await paste(model, "a\tb\nc\td");
    expect(model.changes.added).toHaveLength(1);
    // The database chooses the number of a new row that is pasted without one.
    model.changes.clear();
    model.choose({ row: 999, column: 0 }, "cell", "new");
    await paste(model, "1000\tb\n\td");
    expect(model.changes.rows.get(model.changes.added[0]!)!.values).toEqual(new Map([[1, "d"]]));
    // A complete row fits into a new one, although another column is selected there.
    model.choose({ row: 1000, column: 1 }, "cell", "new");
    // The values are compared without their columns. The "d" from the previous paste must have
    // been replaced, or four values or a wrong one would be found.
    await paste(model, "7\tb\tc");
    expect([...model.changes.rows.get(model.changes.added[0]!)!.values.values()].toSorted()).toEqual(["7", "b", "c"]);
});

test("an unsaved deletion doesn't apply to another row after the key's columns have changed", async () => {
    const model = await open("many");
    model.choose({ row: 4, column: 0 }, "cell", "new");
    await deleteRows(model);
    model.changes.add(1);
    keepChanges("kept", 0, model);
    // It comes back if only the key couldn't be read for a while.
    const shown = async (key: number[]): Promise<boolean[]> => {
        // A model with the same table but another key receives the kept changes and keeps them
        // again. With an empty key the deletion can't be matched to a row and isn't shown, but it
        // must survive being kept once more, because the second call with the real key expects it
        // back. The calls therefore have to run in this order.
        const other = new TableModel("tab", model.place, { ...model.shape, key }, true, { schema: "", name: "many", filters: {} });
        await keptChanges("kept", 0, other);
        keepChanges("kept", 0, other);
        return [...other.changes.rows.values()].map(({ isNew }) => isNew);
    };
    expect([await shown([]), await shown(model.shape.key)]).toEqual([[true], [false, true]]);
    // The key moves from `id` to `n`, and the numbers are reversed: the deleted row with id 5 now
    // has n = 996, while n = 5 belongs to id 996. Applying the old key "5" to the new key column
    // would delete the wrong row.
    sql(
        "create table other (id int, n int primary key); insert into other select id, 1001 - id from many; drop table many; alter table other rename to many",
    );
    metaInfo.renew("shop", undefined);
    let now = await open("many");
    // The new description of the table may arrive some time after `renew`, so the table is opened
    // again until its key is column 1.
    while (now.shape.key[0] !== 1) {
        now = await open("many");
    }
    await keptChanges("kept", 0, now);
    expect([...now.changes.rows.values()].map(({ isNew }) => isNew)).toEqual([true]);
});

/**
 * Returns the name of id 5, followed by the names of rows that were added, since the table starts
 * with ids up to 1000.
 */
const changedNames = (): unknown[] => sql("select name from many where id > 1000 or id = 5 order by id");

test("what is changed during a save applies to the saved rows, and is saved if the user asks again", async () => {
    const model = await open("many");
    const choose = (row: number): void => model.choose({ row, column: 1 }, "cell", "new");
    choose(4);
    await fill(model, "five");
    model.changes.add(1);
    choose(200);
    await fill(model, "one");
    await fill(model, "two");
    // The save isn't awaited until later, so everything up to that point happens while it runs.
    // The database must receive "five" and "two" as they were at this moment, despite the undo and
    // the two later fills.
    const saving = saveChanges("tab", model);
    undo(model);
    const filling = fill(model, "three");
    choose(4);
    const copying = copySelection(model, false);
    const changing = fill(model, "six");
    expect(await saving).toBe(true);
    // The copy was requested before "six" was filled in, so it must contain "five", even though
    // both waited at the same time.
    await copying;
    expect(clipboard).toBe("five");
    await Promise.all([filling, changing]);
    expect(changedNames()).toEqual([{ name: "five" }, { name: "two" }]);
    // The later changes now belong to saved rows: the added row has got the key 1001 and is no
    // longer new, and `before` holds the value that was just saved. With the old `before`, the
    // next save would look like a conflict.
    expect([...model.changes.rows].map(([name, { isNew, before }]) => [name, isNew, before.get(1)])).toEqual([
        ['["5"]', false, "five"],
        ['["1001"]', false, "two"],
    ]);

    const again = saveChanges("tab", model);
    // A field writes its text at once instead of waiting for the end of the save.
    const { key } = model.changes.rows.get('["5"]')!;
    // Sets id 5 back to "five" while "six" is being saved. The second call of `saveChanges` below
    // has to write this as well, so the table ends with "five" for id 5 and "three" for the added
    // row.
    model.changes.setCells([{ row: '["5"]', key, column: 1, before: "five", value: "five" }]);
    expect(await Promise.all([again, saveChanges("tab", model)])).toEqual([true, true]);
    expect([changedNames(), model.changes.rows.size]).toEqual([[{ name: "five" }, { name: "three" }], 0]);

    choose(200);
    await deleteRows(model);
    // While this deletion is being saved, another deletion is refused with a message. A value for
    // the same row is accepted at first, but has no row left after the save, so the user is told
    // that it wasn't kept.
    const deleting = saveChanges("tab", model);
    await deleteRows(model);
    expect([model.problem, model.changeOf(200)?.isDeleted]).toEqual(["Nothing can be changed now: the changes are being saved.", true]);
    await fill(model, "four");
    expect([await deleting, model.changes.rows.size]).toEqual([true, 0]);
    expect(tell).toHaveBeenCalledWith(expect.stringContaining("wasn't kept"), { failed: true });

    // A change doesn't wait for the save, since it would replace what is typed next.
    choose(6);
    await fill(model, "seven");
    choose(5);
    await fill(model, "six");
    model.changes.add(1);
    const last = saveChanges("tab", model);
    await fill(model, null);
    model.changes.setCells([{ row: '["6"]', key: ["6"], column: 1, before: "six", value: "typed" }]);
    choose(6);
    await deleteRows(model);
    choose(model.rowCount - 1);
    await deleteRows(model);
    expect(await last).toBe(true);
    // The entries are id 7, id 6 and the added row, in the order in which they were first changed.
    // The added row was inserted by the save, so its deletion remains as a change to be saved
    // next.
    expect([...model.changes.rows.values()].map(({ isDeleted, values }) => [isDeleted, values.get(1)])).toEqual([
        [true, undefined],
        [false, "typed"],
        [true, undefined],
    ]);
    // A new row that has been undone can no longer be changed.
    model.changes.clear();
    model.changes.add(1);
    choose(model.rowCount - 1);
    const late = fill(model, "late");
    undo(model);
    await late;
    expect(model.changes.rows.size).toBe(0);
});

test("a table isn't opened again while the user is asked about its last save, so its new row is saved once", async () => {
    const state = { connection: "shop", schema: "", name: "many", tree: [], at: 0 };
    const tab = openTab("table", "Table", state);
    await openTable(tab, state);
    const model = modelInFront(tab, state)!;
    const added = model.changes.add(1);
    // The connection was lost during a save, and nobody knows whether the row was added.
    const save = crypto.randomUUID();
    mkdirSync(join(folder, "saves"), { recursive: true });
    // The note says that one new row was sent and none is known to be saved. Its file name must
    // equal the id in `tableRows.save`, which makes the next save look for it and ask the user.
    writeFileSync(join(folder, "saves", `${save}.json`), JSON.stringify({ saved: [], sent: { together: added, added, left: [] } }));
    model.tableRows.save = save;
    let answer: (choice: string) => void;
    vi.mocked(ask).mockReturnValueOnce(
        new Promise((resolve) => {
            // The promise runs this function at once, so `answer` is set before it is used below.
            // Until the test calls it, the question stays open and the save can't continue.
            answer = resolve;
        }),
    );
    const saving = saveChanges(tab, model);
    await vi.waitFor(() => expect(ask).toHaveBeenCalled());
    const opening = openTable(tab, state, true);
    // Gives the second opening a chance to replace the model too early. It must wait, since a
    // fresh model would carry the new row along while the old one is still saving it.
    await new Promise(setImmediate);
    expect(modelInFront(tab, state)).toBe(model);
    answer!("save");
    expect(await saving).toBe(true);
    await opening;
    expect(modelInFront(tab, state)!.changes.rows.size).toBe(0);
    expect(sql("select count(*) as added from many where id > 1000")).toEqual([{ added: 1 }]);
});

test("a tab follows a table that has been changed in the designer", async () => {
    sql("create table reshaped (id integer primary key, phone text)");
    const state = { connection: "shop", schema: "", name: "reshaped", tree: [], at: 0 };
    const tab = openTab("table", "Table", state);
    await openTable(tab, state);
    sql("alter table reshaped rename phone to telephone");
    await refreshTabsOf(state);
    expect(modelInFront(tab, state)!.shape.columns.map(({ name }) => name)).toEqual(["id", "telephone"]);
    // The shape of a model can't be replaced, so a changed table gets another model. It has to be
    // requested again after each refresh.
    const model = modelInFront(tab, state)!;
    model.changes.setCells([{ row: model.changes.add(1)[0]!, key: [], column: 1, before: null, value: "030" }]);
    model.changed();
    sql("alter table reshaped rename to renamed");
    // The first argument is where the table is now, the second is where the tabs still expect it.
    // The unsaved row with "030" must move to the renamed table, too.
    await refreshTabsOf({ ...state, name: "renamed" }, state);
    const now = modelInFront(tab, state)!;
    expect([now.place.name, useWorkspaceStore.getState().getTab(tab)!.subject]).toEqual(["renamed", "renamed"]);
    expect([...now.changes.rows.values()].map(({ values }) => [...values])).toEqual([[[1, "030"]]]);
});

test("a value from a dialog changes only the rows that were selected for it", async () => {
    const model = await open("many");
    model.choose({ row: 2, column: 2 }, "cell", "new");
    model.choose({ row: 0, column: 2 }, "cell", "extend");
    // Remembers ids 1 to 3, selected from the bottom up. After id 2 is deleted, the same positions
    // hold ids 1, 3 and 4, so the value from the dialog is applied to none of them. Position 9
    // then is id 11, the one change expected.
    const put = laterFill(model);
    sql("delete from many where id = 2");
    await model.refresh();
    put("chosen");
    // Changes are made one after the other.
    model.choose({ row: 9, column: 2 }, "cell", "new");
    await fill(model, "own");
    expect([...model.changes.rows.values()].map(({ key }) => key)).toEqual([["11"]]);
});

test("the next change goes into the selected row, wherever it has moved, and into no other one if it is gone", async () => {
    const model = await open("many");
    const choose = (row: number): void => model.choose({ row, column: 1 }, "cell", "new");
    // Fills the selected cell and returns the names of the rows that received the value, then
    // clears the changes so that the next call starts without any.
    const typed = async (value: string): Promise<unknown[]> => {
        await fill(model, value);
        const found = [...model.changes.rows].flatMap(([name, { values }]) => (values.get(1) === value ? name : []));
        model.changes.clear();
        return found;
    };
    choose(2);
    await deleteRows(model);
    choose(9);
    expect(await saveChanges("tab", model)).toBe(true);
    expect(await typed("after others were deleted")).toEqual(['["10"]']);

    // With the two rows in front and id 3 deleted, id 10 is at position 10. It was chosen at
    // position 9 and was at 8 after the deletion, so a selection kept by number would miss it.
    sql("insert into many (id) values (0), (-1)");
    await model.refresh();
    expect(await typed("after others were added")).toEqual(['["10"]']);

    const filtering = model.filterBy(3, "> 5");
    // Position 12 is id 12 in the rows shown at this moment, but would be id 18 among those with n
    // > 5. The change must go to the row that the user saw when clicking.
    choose(12);
    const chosen = model.selection.active;
    await filtering;
    // The user may already be typing there.
    expect(model.selection.active).toBe(chosen);
    expect(await typed("after the click that ended a filter")).toEqual(['["12"]']);
    await model.filterBy(3, "> 7");
    // A filter that finishes without a click in between selects the first matching row. That is id
    // 8, although the previously selected id 12 matches as well.
    expect(await typed("after a filter")).toEqual(['["8"]']);

    sql("delete from many where id = 8");
    await model.refresh();
    expect(await typed("into a row that is gone")).toEqual([]);
    expect(model.problem).toMatch("the selected row is no longer here");
    choose(0);
    expect(await typed("after another choice")).toEqual(['["9"]']);

    // The row is added while the first page is still being read. The selection must stay on it
    // when the rows arrive, or the text would go into an existing row.
    const early = await open("many", [], addRow);
    await fill(early, "into a row added before the first ones arrived");
    expect([...early.changes.rows.values()].map(({ isNew, values }) => [isNew, values.size])).toEqual([[true, 1]]);
});

test("a long binary value is compared only by its beginning, and changes made by others aren't overwritten", async () => {
    sql("create table photos (id integer primary key, photo blob); insert into photos values (1, randomblob(5000)), (2, randomblob(5000))");
    const model = await open("photos");
    model.choose({ row: 0, column: 1 }, "column", "new");
    await fill(model, "00ff");
    expect([...model.changes.rows.values()].map(({ before }) => before.get(1)!.length)).toEqual([505, 505]);
    // The added byte lies far behind the beginning that the model holds, and the save must notice
    // it nevertheless. Joining with || returns text in SQLite, so the cast keeps the value a blob.
    // After `keepMine` the user's value wins.
    sql("update photos set photo = cast(photo || x'00' as blob) where id = 2");
    expect(await saveChanges("tab", model)).toBe(false);
    expect(conflictsIn(model).size).toBe(1);
    keepMine(model, [...conflictsIn(model).values()][0]!);
    expect(await saveChanges("tab", model)).toBe(true);
    expect(sql("select hex(photo) as photo from photos")).toEqual([{ photo: "00FF" }, { photo: "00FF" }]);
});

test("files in tables without a key are read in full if they fit", async () => {
    sql(`create table files (content blob); insert into files values (zeroblob(150000));
        insert into files with recursive n(i) as (select 1 union all select i + 1 from n where i < 300) select zeroblob(90000) from n`);
    const { tableRows: rows } = await open("files");
    // Rows 1 and 300 contain values of the same size, but the last one is cut. Whether a value is
    // read in full therefore depends on the other rows read with it as well as on its own length.
    // A full value has two hexadecimal digits for each byte, hence 180,000 characters.
    expect([0, 1, 300].map((row) => rows.held.cutFrom(row, 0))).toEqual([150_000, undefined, 90_000]);
    expect(rows.held.cell(1, 0)).toHaveLength(180_000);
    await expect(rows.value(0, 0)).rejects.toThrow("no key to find the rest");
});

test("a search finds text in visible columns, and works across all columns of a wide table", async () => {
    const model = await open("many");
    model.search = "name 0150";
    expect(await findNext(model, false)).toBe(true);
    expect(model.selection.active).toEqual({ row: 149, column: 1 });
    model.search = "name 0701";
    // Id 701 isn't among the 200 loaded rows. The search ends without a result and doesn't load
    // the remaining pages.
    expect([await findNext(model, false), model.isComplete]).toEqual([false, false]);
    const wide = await open("wide");
    expect(activeRow(wide)!.at(-1)).toBe("last");
    // `hide` takes the number in the table, while the selection counts visible columns. With
    // column 2 hidden, table column 40 is found at position 39.
    wide.columns.hide(2);
    wide.search = "last";
    expect(await findNext(wide, false)).toBe(true);
    expect(wide.selection.active.column).toBe(39);
    wide.columns.hide(40);
    expect(await findNext(wide, false)).toBe(false);
});

test("a row moved by an edit is shown once, and all rows can be counted again", async () => {
    const model = await open("many", [{ column: "name" }]);
    await model.count();
    expect(model.total).toBe(1000);
    model.choose({ row: 0, column: 1 }, "cell", "new");
    await fill(model, "zoe");
    // "zoe" comes after the other names, so id 1 moves from the first row to the end of the order.
    // The count is dropped by the save, and reading on returns id 1 again, which must not make
    // 1001 rows.
    await saveChanges("tab", model);
    expect(model.total).toBeUndefined();
    // An unrelated message doesn't stop further rows from loading.
    model.problem = "id can't be changed.";
    while (!model.isComplete) {
        await model.more();
    }
    expect(model.savedRowCount).toBe(1000);

    // A filter for a value that hasn't been saved yet hides its row until then.
    await fill(model, "zora");
    // The server still has "zoe" and finds nothing for "zora". After the save the row matches, and
    // it must appear without another call to filter.
    await model.filterBy(1, "= zora");
    expect(model.savedRowCount).toBe(0);
    await saveChanges("tab", model);
    expect(model.value(0, 1)).toBe("zora");
});

/** Returns the same numbers for the same seed. */
function numbersFrom(seed: number): (below: number) => number {
    // The state belongs to the returned function, so two calls with one seed don't disturb each
    // other. Results range from 0 to one less than `below`, which must be at least 1.
    let state = seed;
    return (below) => {
        // `Math.imul` and `| 0` keep the state within 32 bits, where ordinary multiplication would
        // lose digits. The addition prevents a state of 0 from staying 0.
        state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0;
        return ((state ^ (state >>> 13)) >>> 0) % below;
    };
}

// Performs 30 random steps on the model and repeats each one on a plain copy of the rows, then
// saves once and compares the whole table. Rows outside a filter or on pages not yet loaded are
// compared, too, so a change to a wrong row is noticed.
test.each([1, 2, 3, 4, 5, 6])("exactly the selected cells change, regardless of order, filter and pages (%i)", async (seed) => {
    const random = numbersFrom(seed);
    const model = await open("many");
    model.columns.hide(0);
    model.columns.hide(3);
    const shown = ["name", "note"] as const;
    let expected = new Map(sql("select id, name, note from many").map((row) => [Number(row["id"]), row]));
    let query = "order by id";
    const done: string[] = [];
    const before: (typeof expected)[] = [];
    for (let step = 0; step < 30; step++) {
        // The ids in the order that the model should show, including rows it hasn't loaded. They
        // translate a position in the grid to a row of the expected copy.
        const ids = sql(`select id from many ${query}`).map(({ id }) => Number(id));
        const { meant } = model.selection;
        // The copy is changed instead of `expected`, which has to stay as it was so that an undo
        // can return to it.
        const next = structuredClone(expected);
        let isStep = false;
        const does = random(8);
        if (does < 3) {
            // Infinity stands for a position beyond the last row, whatever the number of loaded
            // rows. The column is 0 or 1, because `id` and `n` are hidden.
            const place = { row: random(3) === 0 ? Infinity : random(model.rowCount), column: random(2) };
            const how = [(["cell", "row", "column", "all"] as const)[random(4)]!, (["new", "add", "extend"] as const)[random(3)]!] as const;
            model.choose(place, ...how);
            done.push(`choose ${place.row} ${place.column} ${how.join(" ")}`);
        } else if (does < 5) {
            for (const range of meant) {
                // Limits a selected range, which may be endless, to the rows that match the
                // current filter and to the two visible columns.
                const { rows, columns } = tableOf([range], ids.length, shown.length)!;
                for (const id of rows.flatMap(({ from, to }) => ids.slice(from, to))) {
                    columns.forEach((column) => Object.assign(next.get(id)!, { [shown[column]!]: `v${step}` }));
                }
            }
            done.push(`fill ${JSON.stringify(meant)}`);
            isStep = true;
            await fill(model, `v${step}`);
        } else if (does === 5) {
            const row = Math.min(...meant.map(({ top }) => top));
            // Takes 2 to 301 rows, so a paste can reach beyond a page, but no more than exist, so
            // it adds no new ones. Near the end fewer than two may be left. Then nothing is
            // pasted, and the step doesn't count for undo.
            const pasted = ids.slice(row, row + 2 + random(300));
            model.choose({ row, column: 0 }, "cell", "new");
            done.push(`paste ${pasted.length} on ${row}`);
            isStep = pasted.length > 1;
            if (isStep) {
                pasted.forEach((id, at) => Object.assign(next.get(id)!, { name: `p${at}`, note: `q${step}` }));
                await paste(model, pasted.map((_, at) => `p${at}\tq${step}`).join("\n"));
            }
        } else if (does === 6) {
            const below = 100 + random(900);
            const descending = random(2) === 1;
            done.push(`n < ${below} ${descending}`);
            // Both requests start together, and neither may discard the other: the query below
            // expects the new order and the new filter. They use column 3 although it is hidden,
            // since they count the table's columns.
            await Promise.all([model.sortBy(3, descending, false), model.filterBy(3, `< ${below}`)]);
            query = `where n < ${below} order by n${descending ? " desc" : ""}`;
        } else if (before.length > 0) {
            done.push("undo");
            model.changes.undo();
            model.changed();
            // One fill or paste must be exactly one step of the model's undo, or the two histories
            // would drift apart. Choosing cells and filtering add nothing to either.
            expected = before.pop()!;
        }
        // The list of steps is the message of a failure, so a failing seed shows what led to it.
        expect(model.problem, done.join("\n")).toBeUndefined();
        if (isStep) {
            before.push(expected);
            expected = next;
        }
    }
    expect(await saveChanges("tab", model)).toBe(true);
    expect(sql("select id, name, note from many"), done.join("\n")).toEqual([...expected.values()]);
});
