import type { StorageItem, StorageProvider } from "../storageItems.ts";
import type { FolderPort } from "./folderPort.ts";

/** Returns the folders first, then the files. Otherwise the order stays the same. */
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
                // If a name was deleted several times, only the last deletion counts. If it exists again, none does.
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
        // A folder's path is the beginning of the paths in it, so in reverse order it comes after its content.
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
