import type { ItemOutcome } from "./transfers/transferItemSeams.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import { folderOf, isFolder, nameOf, type StorageItem, type StorageProvider } from "./storageItems.ts";

/** Returns what a copy of the folder consists of: all files, and the empty folders. Other folders are created together with their files. */
export async function* copiedTree(
    provider: Pick<StorageProvider, "look" | "walk">,
    holder: string,
    top: string,
    signal: AbortSignal,
): AsyncGenerator<StorageItem[]> {
    const filled = new Set<string>();
    const empty = new Set<string>();
    for await (const found of provider.walk(holder, top, signal)) {
        found.forEach(({ path }) => filled.add(folderOf(path)));
        found.filter(({ path }) => isFolder(path) && !filled.has(path)).forEach(({ path }) => empty.add(path));
        yield found.filter(({ path }) => !isFolder(path));
    }
    // A folder that another program has marked may be returned once for its mark, and again after its content.
    yield [...empty].filter((path) => !filled.has(path)).map((path) => ({ kind: "folder", path }));
    if (top !== "" && !filled.has(top)) {
        if (!(await provider.look(holder, top, signal))) {
            throw new StorageRefusal(storageError("missing", `${nameOf(top)} no longer exists. Refresh the folder.`));
        }
        yield [{ kind: "folder", path: top }];
    }
}

/** Creates an empty folder, unless it already exists. */
export async function copyFolder(
    provider: Pick<StorageProvider, "look" | "makeFolder">,
    holder: string,
    path: string,
    signal: AbortSignal,
): Promise<ItemOutcome> {
    if (!(await provider.look(holder, path, signal))) {
        await provider.makeFolder(holder, path);
    }
    return "made";
}
