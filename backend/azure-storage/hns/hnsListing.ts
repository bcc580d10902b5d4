import type { StorageItem, StorageProvider } from "../storageItems.ts";
import type { FolderPort } from "./folderPort.ts";

/** Folders, then files, each in the order that they came in. */
export const foldersFirst = (items: readonly StorageItem[]): StorageItem[] =>
    (["folder", "file"] as const).flatMap((kind) => items.filter((item) => item.kind === kind));

export const createHnsListing = (
    port: Pick<FolderPort, "level" | "deletedIn" | "all" | "look">,
): Pick<StorageProvider, "list" | "walk" | "look"> => ({
    async *list(fileSystem, folder, signal, withDeleted) {
        const seen = new Set([folder]);
        for await (const page of port.level(fileSystem, folder, signal)) {
            yield foldersFirst(page.filter(({ path }) => !seen.has(path) && seen.add(path)));
        }
        if (withDeleted && port.deletedIn) {
            for await (const page of port.deletedIn(fileSystem, folder, signal)) {
                // Of several deletions under one name the last one counts, and none where something is there again.
                yield page.filter(({ path }) => !seen.has(path) && !seen.has(`${path}/`) && seen.add(path));
            }
        }
    },

    async *walk(fileSystem, folder, signal) {
        const folders: StorageItem[] = [];
        for await (const page of port.all(fileSystem, folder, signal)) {
            folders.push(...page.filter(({ kind, path }) => kind === "folder" && path !== folder));
            yield page.filter(({ kind }) => kind === "file");
        }
        // A folder's path begins those of all that is in it, so backwards it comes behind them.
        yield folders.toSorted((one, other) => (one.path < other.path ? 1 : -1));
    },

    async look(fileSystem, path, signal) {
        if (path === "") {
            return { kind: "folder", path };
        }
        const found = await port.look(fileSystem, path, signal);
        return found?.path === path ? found : undefined;
    },
});
