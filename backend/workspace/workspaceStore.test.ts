/*
 * Runs the store against a fresh temporary folder for each test, so what is checked are real
 * files. A second store on the same folder stands for a restart, since it shares no memory with
 * the first. Some tests write to or delete from the folder directly, to bring about damage that
 * the store's own methods would not cause.
 */
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { LONGEST_HISTORY } from "./requests.ts";
import { createWorkspaceStore } from "./workspaceStore.ts";

let folder: string;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const tab = { id: "a", kind: "script", title: "Script 1", state: { language: "tsql" } };
const workspace = { tabs: [tab], closed: [], activeId: "a" };

const bytes = (text: string): Uint8Array => new TextEncoder().encode(text);

test("tabs and texts survive a restart of the back end", async () => {
    const store = createWorkspaceStore(folder);
    // Started together on purpose: a save and a text write don't need to wait for each other.
    await Promise.all([store.save(workspace), store.writeText("a", "kept")]);
    const next = createWorkspaceStore(folder);
    expect(await next.load()).toEqual({ workspace, unlisted: [] });
    expect(await next.readText("a")).toBe("kept");
    await next.removeText("a");
    expect(await next.readText("a")).toBe("");
});

test("texts without a tab are reported, an unreadable tab is left out, and an unreadable workspace is set aside", async () => {
    const store = createWorkspaceStore(folder);
    await Promise.all([store.save(workspace), store.writeText("a", "1"), store.writeText("b", "2")]);
    expect((await store.load()).unlisted).toEqual(["b"]);
    // Of the three entries only the complete tab passes. `null` and the one without kind and title
    // are dropped, so the text of "b" still has no tab.
    writeFileSync(join(folder, "workspace.json"), JSON.stringify({ ...workspace, tabs: [null, tab, { id: "b" }] }));
    expect(await store.load()).toEqual({ workspace, unlisted: ["b"] });
    // Not JSON at all, so no tab is left to claim a text, and both "a" and "b" become unlisted.
    writeFileSync(join(folder, "workspace.json"), "{");
    expect(await store.load()).toEqual({ workspace: { tabs: [], closed: [], activeId: null }, unlisted: ["a", "b"] });
    expect(readFileSync(join(folder, "workspace.json.unreadable"), "utf8")).toBe("{");
});

test("a tab's history grows at the end, can be cut, and is removed with its text", async () => {
    const store = createWorkspaceStore(folder);
    const past = async (): Promise<string> => Buffer.from(await store.readHistory("a")).toString();
    expect(await past()).toBe("");
    // The second write starts at byte 3, just where "one" ends, so it depends on the first being
    // applied before it.
    await Promise.all([store.writeHistory("a", bytes("one")), store.writeHistory("a", bytes(" two"), 3), store.writeText("a", "two")]);
    expect(await past()).toBe("one two");
    // Keeps the 4 bytes "one " and puts "2" after them, which leaves 5 bytes. Starting at 6 would
    // then leave a gap, so the next write is refused.
    await store.writeHistory("a", bytes("2"), 4);
    await expect(store.writeHistory("a", bytes("3"), 6)).rejects.toThrow("ends at byte 5");
    // One byte is kept in front of the longest permitted history, so the total is one too long.
    await expect(store.writeHistory("a", new Uint8Array(LONGEST_HISTORY), 1)).rejects.toMatchObject({ kind: "too_large" });
    expect(await past()).toBe("one 2");

    // This history has neither a tab nor a text, so `load` deletes it. The history of "a" stays,
    // though no workspace lists it, because its text is there.
    await store.writeHistory("ownerless", bytes("x"));
    await store.load();
    expect(readdirSync(join(folder, "texts")).toSorted()).toEqual(["a.history", "a.txt"]);
    await store.removeText("a");
    expect(readdirSync(join(folder, "texts"))).toEqual([]);
});

test("invalid data is refused before it changes saved data", async () => {
    const store = createWorkspaceStore(folder);
    await Promise.all([store.save(workspace), store.writeText("a", "1"), store.writeHistory("a", new Uint8Array(1))]);
    const nothing = undefined as never;
    // The inner async function turns an error that is thrown at once, as `save` does, into a
    // rejection, so both kinds of refusal are checked alike.
    await Promise.all(
        [
            () => store.save(nothing),
            () => store.writeText("a", nothing),
            () => store.writeText(nothing, ""),
            () => store.writeHistory("a", nothing),
            () => store.writeHistory("a", new Uint8Array(1), NaN),
        ].map((write) => expect((async () => write())()).rejects.toThrow()),
    );
    expect([await store.readText("a"), await store.readHistory("a")]).toEqual(["1", Buffer.alloc(1)]);
    expect(await store.load()).toEqual({ workspace, unlisted: [] });
});

test("an id can't lead to another folder, and a failed write is reported and can be repeated", async () => {
    const store = createWorkspaceStore(folder);
    await expect(store.writeText("../../a", "")).rejects.toThrow("can't be the id of a tab");
    rmSync(join(folder, "texts"), { recursive: true });
    await expect(store.writeText("a", "1")).rejects.toThrow("has been removed");
    // Creating a store makes the missing folder again. The first store, whose write failed, can
    // then write without being replaced.
    createWorkspaceStore(folder);
    await store.writeText("a", "1");
    expect(await createWorkspaceStore(folder).readText("a")).toBe("1");
});
