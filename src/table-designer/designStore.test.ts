/*
 * Runs the design store against a real SQLite file through the backend's IPC handlers, to check
 * what becomes of unsaved changes when the table changes underneath them. The tests share one
 * folder, database and backend, so each creates a table of its own. Designs are edited through the
 * store, while `sql` plays the other user by changing the same file directly. A test then rereads
 * the table and compares the rebased draft, its news and its planned statements.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { registerTableDesignerIpcHandlers } from "../../backend/table-designer/ipcHandlers.ts";
import { createTableDesigner } from "../../backend/table-designer/tableDesigner.ts";
import { registerWorkspaceIpcHandlers } from "../../backend/workspace/ipcHandlers.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import { backend } from "../backend/index.ts";
import * as toasts from "../pieces/toasts.tsx";
import { closeTab, loadWorkspace, openTab, reopenTab } from "../stores/workspaceStore.ts";
import { dropPart, setPart } from "./designDraft.ts";
import { designIn, edit, isChanged, openDesign, planDesign, refreshDesign, step } from "./designStore.ts";
import { saveDesign } from "./saveDesign.tsx";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const file = join(folder, "shop.db");
const connection = { id: "shop", name: "Shop", engine: "sqlite", file } as const;
let sessions: WatchedSessions;
let end: () => Promise<void>;

/**
 * Opens and closes a connection for each call, so the change comes from outside the designer's
 * sessions.
 */
function sql(text: string): void {
    const database = new DatabaseSync(file);
    database.exec(text);
    database.close();
}

beforeAll(async () => {
    sessions = openWatchedSessions(folder, { shop: connection });
    const designer = createTableDesigner({
        open: sessions.open,
        targetOf: async () => ({ connection, secrets: {} }),
        metaInfo: { restructured() {} },
    });
    end = await openBackend(backend, (ipc) => {
        registerWorkspaceIpcHandlers(ipc, folder);
        registerTableDesignerIpcHandlers(ipc, designer);
    });
    await loadWorkspace({ kind: "script", state: null });
});
// The folder goes last, since some systems refuse to delete a file that is still open.
afterAll(async () => {
    await end();
    await sessions.end();
    rmSync(folder, { recursive: true, force: true });
});

const names = (tab: string): string[] => designIn(tab)!.draft.columns.map(({ now }) => now.name);
/**
 * Planning without a wait replaces the delayed plan that an edit has scheduled. The design must
 * have changes, because otherwise the plan is cleared and `plan!` fails.
 */
const statements = async (tab: string): Promise<string[]> => {
    await planDesign(tab);
    return designIn(tab)!.plan!.steps.map((one) => one.sql);
};

test("a design outlives its tab and is applied to the table as others have changed it", async () => {
    sql("create table orders(id integer primary key, phone text, fax text)");
    const tab = openTab("design", "Table", { connection: "shop", schema: "", name: "orders", section: "columns" });
    await openDesign(tab);
    expect(isChanged(designIn(tab)!)).toBe(false);

    const { draft } = designIn(tab)!;
    edit(tab, setPart(draft, "columns", "phone", { ...draft.columns[1]!.now, name: "telephone" }));
    // The draft is read again because `draft` predates the rename; dropping from it would lose
    // that change.
    edit(tab, dropPart(designIn(tab)!.draft, "columns", "fax"));
    step(tab, "past");
    expect(await statements(tab)).toEqual(["ALTER TABLE orders RENAME COLUMN phone TO telephone"]);
    step(tab, "future");

    await closeTab(tab);
    expect(designIn(tab)).toBeUndefined();
    sql("alter table orders add column total real");
    reopenTab();
    await openDesign(tab);
    // `fax` is still listed because a dropped existing column keeps its row, only marked. `total`
    // comes right after it, its predecessor in the table.
    expect(names(tab)).toEqual(["id", "telephone", "fax", "total"]);
    expect(designIn(tab)!.news).toContain("Someone else has changed orders");
    expect(await statements(tab)).toHaveLength(2);

    // Without a table, the draft turns into a new one: `fax` is left out and the rename becomes
    // part of a single CREATE TABLE.
    sql("drop table orders");
    await refreshDesign(tab);
    expect(designIn(tab)!.news).toContain("Someone else has dropped orders");
    expect((await statements(tab))[0]).toMatch(/^CREATE TABLE orders \(\s+id INTEGER PRIMARY KEY,\s+telephone TEXT,\s+total REAL\s+\)$/i);
});

test("a save that someone else's change prevents reads the table again", async () => {
    sql("create table renamed(id integer primary key, phone text)");
    const tab = openTab("design", "Table", { connection: "shop", schema: "", name: "renamed", section: "columns" });
    await openDesign(tab);
    const { draft } = designIn(tab)!;
    edit(tab, setPart(draft, "columns", "phone", { ...draft.columns[1]!.now, nullable: false }));
    sql("alter table renamed rename column phone to mobile");
    await planDesign(tab);
    expect(designIn(tab)!.plan!.problem).toContain("no such column: phone");
    expect(await saveDesign(tab)).toBe(false);
    expect(designIn(tab)!.news).toContain("Someone else has changed renamed");
    // Rebasing finds no match for the edited `phone`, so it stays as a new column beside `mobile`.
    expect(names(tab)).toContain("mobile");
});

test("a table whose tab is closed during a refresh shows no message", async () => {
    sql("create table left_behind(id integer primary key)");
    const tab = openTab("design", "Table", { connection: "shop", schema: "", name: "left_behind", section: "columns" });
    await openDesign(tab);
    const told = vi.spyOn(toasts, "tell");
    // Not awaited, so that the tab can close while the table is being read.
    const reading = refreshDesign(tab);
    await closeTab(tab);
    await reading;
    expect(told).not.toHaveBeenCalled();
});
