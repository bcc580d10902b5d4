import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createWorkspaceStore } from "./workspaceStore.ts";

let folder: string;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const tab = { id: "a", kind: "script", title: "Script 1", state: { language: "tsql" } };
const workspace = { tabs: [tab], closed: [], activeId: "a" };

test("the newest of many texts is read at once and stays on the disk", async () => {
    const store = createWorkspaceStore(folder);
    const writes = ["S", "SE", "SEL"].map((text) => store.writeText("a", text));
    expect(await store.readText("a")).toBe("SEL");
    await Promise.all(writes);
    expect(readdirSync(join(folder, "texts"))).toEqual(["a.txt"]);
    await Promise.all([store.writeText("a", "gone"), store.removeText("a")]);
    expect(await store.readText("a")).toBe("");

    await store.writeText("a", "kept");
    await store.save(workspace);
    expect(await createWorkspaceStore(folder).load()).toEqual({ workspace, unlisted: [] });
    expect(await createWorkspaceStore(folder).readText("a")).toBe("kept");
});

test("texts that no tab names are reported, and an unreadable workspace is set aside", async () => {
    const store = createWorkspaceStore(folder);
    await Promise.all([store.save(workspace), store.writeText("a", "1"), store.writeText("b", "2")]);
    expect((await store.load()).unlisted).toEqual(["b"]);
    writeFileSync(join(folder, "workspace.json"), "{");
    expect(await store.load()).toEqual({ workspace: { tabs: [], closed: [], activeId: null }, unlisted: ["a", "b"] });
    expect(readFileSync(join(folder, "workspace.json.unreadable"), "utf8")).toBe("{");
});

test("an id leads nowhere else, and a failed write is told and may be repeated", async () => {
    const store = createWorkspaceStore(folder);
    expect(() => store.writeText("../../a", "")).toThrow("can't be the id of a tab");
    rmSync(join(folder, "texts"), { recursive: true });
    await expect(store.writeText("a", "1")).rejects.toThrow("ENOENT");
    createWorkspaceStore(folder);
    await store.writeText("a", "1");
    expect(await createWorkspaceStore(folder).readText("a")).toBe("1");
});
