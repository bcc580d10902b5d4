/*
 * Runs the workspace store against the real workspace handlers, which keep their files in a
 * temporary directory, so a text goes from the store through the requests to the disk and can be
 * compared there. The tests share one store and one back end, and tabs opened in one are still
 * open in the next. The first test compares the titles of the whole strip, so it has to start with
 * an empty workspace.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { registerWorkspaceIpcHandlers } from "../../backend/workspace/ipcHandlers.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { backend } from "../backend/index.ts";
import { changeBetween } from "./textChange.ts";
import {
    activateTab,
    closeTab,
    loadWorkspace,
    moveTab,
    openTab,
    readTabText,
    renameTab,
    reopenTab,
    setTabSubject,
    tabTextSaved,
    titleOf,
    useWorkspaceStore,
    writeTabText,
} from "./workspaceStore.ts";

const userData = mkdtempSync(join(tmpdir(), "pelquin-"));
/**
 * Reads the file past the store, which could otherwise answer from memory.
 */
const savedText = (id: string): string => readFileSync(join(userData, "workspace/texts", `${id}.txt`), "utf8");
const problem = (): string | undefined => useWorkspaceStore.getState().saveProblems.get("no/id");
const titles = (): string[] => useWorkspaceStore.getState().tabs.map(titleOf);
let end: () => Promise<void>;

beforeAll(async () => {
    end = await openBackend(backend, (ipc) => registerWorkspaceIpcHandlers(ipc, userData));
    await loadWorkspace({ kind: "script", state: null });
});
afterAll(async () => {
    await end();
    rmSync(userData, { recursive: true });
});

test("a tab's title is the user's own, or else comes from its content, and a closed tab reopens in its old place", async () => {
    const [first, second] = [openTab("script", "Script", null), openTab("script", "Script", null), openTab("script", "Script", null)];
    setTabSubject(first!, "dbo.Invoice");
    setTabSubject(second!, "orders.sql");
    renameTab(second!, " Reminders ");
    expect(titles()).toEqual(["dbo.Invoice", "Reminders", "Script 3"]);
    // Without any text, the closed script would be dropped as worthless, and there would be
    // nothing to reopen.
    writeTabText(second!, () => "SELECT 1");
    await closeTab(second!);
    // The strip is now "Script 3", "dbo.Invoice". The closed tab remembers place 1, so it returns
    // between them.
    moveTab(first!, 1);
    reopenTab();
    renameTab(second!, "");
    expect(titles()).toEqual(["Script 3", "orders.sql", "dbo.Invoice"]);
    expect(await readTabText(second!)).toBe("SELECT 1");
    activateTab(first!);
    openTab("script", "Script", null);
    expect(titles()).toEqual(["Script 3", "orders.sql", "dbo.Invoice", "Script 4"]);
    // A table tab consists of its state and stays reopenable, while the empty script closed after
    // it is forgotten. So the table is what reopens.
    await closeTab(openTab("table", "Table", { name: "orders" }));
    await closeTab(openTab("script", "Script", null));
    reopenTab();
    expect(useWorkspaceStore.getState().tabs.at(-1)).toMatchObject({ kind: "table", state: { name: "orders" } });
});

test("only the changes of a large text are sent, whatever characters they affect", async () => {
    const id = openTab("script", "Script", null);
    // 15 UTF-16 units a line make 300,000, well above the 30,000 from which changes are sent
    // instead of the text.
    let text = "SELECT '🐘🦔';\n".repeat(20_000);
    for (const change of [
        (before: string) => before,
        (before: string) => `-- first\n${before}`,
        (before: string) => before.replace("🐘", "🐗"),
        (before: string) => `${before.slice(0, 140_000)}${before.slice(170_000)}`,
        (before: string) => `${before}x`,
    ]) {
        // `read` may be called again for a retry, so it needs this round's own constant. `text`
        // moves on.
        const changed = change(text);
        text = changed;
        writeTabText(id, () => changed);
    }
    // The editor reports several places at once, either the last one first or in order.
    const far = text.indexOf("SELECT", 200_000);
    // The last two lists insert the halves of one 🐘 in turn. Such steps aren't sent as they are:
    // the store falls back to the complete text or its own comparison.
    for (const changes of [
        [
            { from: far, to: far + 6, text: "" },
            { from: 7, to: 7, text: "🦔\n" },
            { from: 0, to: 2, text: "x" },
        ],
        [
            { from: 5, to: 6, text: "first" },
            { from: 3, to: 9, text: "then" },
        ],
        [{ from: 0, to: 0, text: "\ud83d" }],
        [{ from: 1, to: 1, text: "\udc18" }],
    ]) {
        // Taken before the change, since a step whose length differs from that of the text sent
        // last is ignored.
        const { length } = text;
        const changed = changes.reduce((before, { from, to, text }) => before.slice(0, from) + text + before.slice(to), text);
        text = changed;
        writeTabText(id, () => changed, { changes, length });
    }
    await tabTextSaved(id);
    expect(savedText(id)).toBe(text);
});

test("a change turns any text into any other and never splits a character", () => {
    // 🐘 and 🐗 share their first half, so the comparison stops inside the pair and must step back:
    // from 1 to 0, which replaces units 0 to 2.
    const letters = ["a", "b", "🐘", "🐗", "🦔"];
    const random = (): string =>
        Array.from({ length: Math.floor(Math.random() * 6) }, () => letters[Math.floor(Math.random() * letters.length)]).join("");
    for (let round = 0; round < 3000; round++) {
        const [before, after] = [random(), random()];
        const { from, to, text } = changeBetween(before, after);
        expect(before.slice(0, from) + text + before.slice(to), `${before} to ${after}`).toBe(after);
        // Half a surrogate pair can't be encoded.
        expect(() => encodeURIComponent(text), `${before} to ${after}`).not.toThrow();
    }
});

test("while one text can't be saved, the window reports it, whatever else is saved, and the text can still be read", async () => {
    // The back end refuses this id, so the text stays unsaved and is read from memory below.
    writeTabText("no/id", () => "typed");
    await expect.poll(problem).toContain("can't be the id of a tab");
    const other = openTab("script", "Script", null);
    writeTabText(other, () => "saved");
    await tabTextSaved(other);
    // A successful save clears the problem of its own key only.
    expect(problem()).toBeDefined();
    expect(await readTabText("no/id")).toBe("typed");
});
