/*
 * Checks the splitting of paths into folders and the test for absolute paths with samples from
 * Unix and Windows, including network shares.
 */
import { expect, test } from "vitest";
import { foldersAbove, isWholePath, nameOfPath } from "./paths.ts";

test.each([
    ["/home/me/scripts", "/", ["/", "/home", "/home/me", "/home/me/scripts"]],
    ["C:\\Users\\me", "\\", ["C:\\", "C:\\Users", "C:\\Users\\me"]],
    ["\\\\server\\share\\sql", "\\", ["\\\\server\\share", "\\\\server\\share\\sql"]],
    ["/", "/", ["/"]],
])("each folder above %s is a step", (path, separator, folders) => {
    expect(foldersAbove(path, separator).map((folder) => folder.path)).toEqual(folders);
    // If there is just one step, the path is itself the root, which is named by its entire text.
    expect(foldersAbove(path, separator).at(-1)!.name).toBe(folders.length === 1 ? path : nameOfPath(path));
});

// "~" counts only at the end or before a separator, so "~$budget.xlsx" is an ordinary file name.
test.each([
    ["/tmp/a.sql", true],
    ["~", true],
    ["~/a.sql", true],
    ["C:", true],
    ["d:\\a.sql", true],
    ["\\\\server\\share", true],
    ["a.sql", false],
    ["~$budget.xlsx", false],
])("whether %s is a whole path: %s", (path, isWhole) => {
    expect(isWholePath(path)).toBe(isWhole);
});
