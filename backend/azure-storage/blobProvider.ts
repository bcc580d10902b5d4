/*
 * Presents the flat names of a blob container as files and folders. A path that ends in a slash is
 * a folder, which exists while other names begin with it or a mark stands for it. Marks come with
 * or without that slash, so lookups, lists, walks and removals treat both spellings as one folder.
 * Lists and walks pass on one page at a time, and carry what they know of folders from page to
 * page.
 */
import { moveBlobs } from "./blobMoves.ts";
import type { Blob, BlobPort } from "./blobPort.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import { checkPath, isFolder, type StorageItem, type StorageProvider } from "./storageItems.ts";

const fileOf = ({ name, ...properties }: Blob): StorageItem => ({ kind: "file", path: name, ...properties });

const folderItem = (path: string): StorageItem => ({ kind: "folder", path });

/** A folder is only a common beginning of names, or an empty blob that represents it. */
export function createBlobProvider(port: BlobPort): StorageProvider {
    async function isThere(container: string, folder: string, signal: AbortSignal): Promise<boolean> {
        for await (const { blobs, prefixes } of port.level(container, folder, signal)) {
            if (blobs.length > 0 || prefixes.length > 0) {
                return true;
            }
        }
        // Other programs' marks have no slash at the end.
        const name = folder.slice(0, -1);
        // For `a//`, the name without the last slash is `a/`, which is the mark of another folder
        // and must not count here.
        return !isFolder(name) && (await port.look(container, name, signal))?.isMark === true;
    }

    async function look(container: string, path: string, signal: AbortSignal): Promise<StorageItem | undefined> {
        if (isFolder(path)) {
            return (await isThere(container, path, signal)) ? folderItem(path) : undefined;
        }
        const blob = await port.look(container, path, signal);
        return blob && fileOf(blob);
    }

    /** Removes the blobs that represent a folder. Those of other programs have no slash at the end. */
    async function removeMarks(container: string, folder: string, etag?: string): Promise<void> {
        const name = folder.slice(0, -1);
        // This signal is never aborted, so a removal isn't cancelled between the two marks.
        const { signal } = new AbortController();
        // Most folders have none.
        if (await port.look(container, folder, signal)) {
            await port.remove(container, folder, etag);
        }
        // A file `a` can exist next to the folder `a/`. Without the check of `isMark`, removing
        // the folder would delete that file.
        if (!isFolder(name) && (await port.look(container, name, signal))?.isMark) {
            await port.remove(container, name);
        }
    }

    async function checkFree(container: string, path: string, signal: AbortSignal): Promise<void> {
        checkPath(path);
        if (await look(container, path, signal)) {
            throw new StorageRefusal(storageError("conflict", `${path} already exists. Choose another name.`));
        }
    }

    return {
        async *list(container, folder, signal, withDeleted) {
            // Starts with the folder itself, so that its own mark isn't listed as a folder inside
            // it.
            const seen = new Set([folder]);
            for await (const { blobs, prefixes } of port.level(container, folder, signal, withDeleted)) {
                // The marks `a/b` and `a/b/` both become `a/b/`, the same as the prefix, so `seen`
                // lets the folder through once for all pages.
                const marks = blobs.filter(({ isMark, isDeleted }) => isMark && !isDeleted).map(({ name }) => name.replace(/\/?$/, "/"));
                const folders = [...prefixes, ...marks].filter((path) => !seen.has(path) && seen.add(path));
                yield [...folders.map(folderItem), ...blobs.filter(({ name, isMark }) => name !== folder && !isMark).map(fileOf)];
            }
        },

        async *walk(container, folder, signal) {
            /** The folders that the walk is currently in, the outermost first. */
            const within: string[] = [];
            for await (const blobs of port.all(container, folder, signal)) {
                const items: StorageItem[] = [];
                for (const blob of blobs) {
                    const name = blob.isMark ? blob.name.replace(/\/?$/, "/") : blob.name;
                    // Leaves the folders that the next name isn't in: after `a/b/x`, the name
                    // `a/c` returns `a/b/` but stays in `a/`. A folder therefore comes after its
                    // content, provided that names in the same folder arrive together.
                    while (within.length > 0 && !name.startsWith(within.at(-1)!)) {
                        items.push(folderItem(within.pop()!));
                    }
                    const known = (within.at(-1) ?? folder).length;
                    // Only the part below the innermost known folder is searched: in `a/`, the
                    // name `a/b/c/x` is searched from 2 and adds `a/b/` and `a/b/c/`.
                    for (let at = name.indexOf("/", known); at >= 0; at = name.indexOf("/", at + 1)) {
                        within.push(name.slice(0, at + 1));
                    }
                    if (!isFolder(name)) {
                        items.push(fileOf(blob));
                    }
                }
                yield items;
            }
            yield within.toReversed().map(folderItem);
        },

        look,

        async makeFolder(container, path) {
            await checkFree(container, path, new AbortController().signal);
            await port.makeFolder(container, path);
        },

        rename: {
            isAtomic: false,
            async run(container, from, to, signal, onProgress) {
                checkPath(to);
                await moveBlobs(port, container, from, to, signal, onProgress);
                if (isFolder(from)) {
                    await removeMarks(container, from);
                }
            },
        },

        read: port.read,

        async remove(container, path, etag) {
            // For a folder, only its marks are removed. Blobs inside it stay, and keep it visible.
            await (isFolder(path) ? removeMarks(container, path, etag) : port.remove(container, path, etag));
        },
    };
}
