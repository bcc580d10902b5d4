/*
 * Checks the functions that order items, merge pages into a sorted list and keep a tab's history
 * of folders and searches. They work on plain values, so no back end is needed and each test
 * builds its own data.
 */
import { expect, test } from "vitest";
import type { StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import {
    comparerOf,
    folderIn,
    goInto,
    mergeItems,
    restoreFolderState,
    searchFor,
    shownIn,
    startIn,
    stepFolder,
    type SortColumn,
} from "./folderState.ts";

test.each<[SortColumn, boolean]>([
    ["name", false],
    ["name", true],
    ["size", false],
    ["changed", true],
    ["tier", false],
])("pages that come in any order give the list that sorting all by %s gives", (by, isDescending) => {
    const items = Array.from({ length: 200 }, (_, at): StorageItem => {
        // 73 and 200 have no common factor, so each number from 0 to 199 occurs exactly once, in a
        // scattered order: 0, 73, 146, 19 and so on.
        const mixed = (at * 73) % 200;
        // Every fifth number makes a folder, which gives the 40 folders that are expected at the
        // top below, in descending order, too.
        return mixed % 5 === 0
            ? { kind: "folder", path: `Folder ${mixed}/` }
            : {
                  kind: "file",
                  path: `${mixed % 2 ? "FILE" : "file"} ${mixed}`,
                  size: mixed % 7,
                  changed: mixed % 11,
                  tier: ["Hot", "Cool"][mixed % 2],
              };
    });
    const comparer = comparerOf({ by, isDescending });
    let merged: StorageItem[] = [];
    // Six pages of 30 items and a last one of 20.
    for (let at = 0; at < items.length; at += 30) {
        merged = mergeItems(merged, items.slice(at, at + 30), comparer);
    }
    expect(merged).toEqual(items.toSorted(comparer));
    // The service also lists what the user has added in the meantime.
    expect(mergeItems(merged, items.slice(50, 90), comparer)).toEqual(merged);
    expect(merged.slice(0, 40).every(({ kind }) => kind === "folder")).toBe(true);
});

test("a search can return any number of files at once", () => {
    // Passing this many items as the arguments of a single call can overflow the stack, so merging
    // must not spread them.
    const found = Array.from({ length: 200_000 }, (_, at): StorageItem => ({ kind: "file", path: String(at) }));
    expect(mergeItems([], found, comparerOf({ by: "name", isDescending: false }))).toHaveLength(found.length);
});

test("a folder comes before folders whose names start with its own", () => {
    // A space and a dot both sort before a slash, so comparing the paths with their final slash
    // would put "plans/" last.
    const folders = ["plans old/", "plans/", "plans.2026/"].map((path): StorageItem => ({ kind: "folder", path }));
    expect(folders.toSorted(comparerOf({ by: "name", isDescending: false }))[0]!.path).toBe("plans/");
});

test("the history includes searches, even after a restart", () => {
    const start = startIn({ account: "shop", kind: "container", name: "invoices" });
    const found = goInto(searchFor(goInto(start, "2026/"), "café"), "2026/12/");
    // The state has to survive being turned into JSON and back, so it can only hold plain data.
    const back = stepFolder(restoreFolderState(JSON.parse(JSON.stringify(found))), -1)!;
    expect(shownIn(back)).toEqual({ folder: "2026/", search: "café" });
    expect(folderIn(stepFolder(back, 1)!)).toBe("2026/12/");
    // Going to another folder discards the forward history.
    expect(stepFolder(goInto(back, "2025/"), 1)).toBeUndefined();
});
