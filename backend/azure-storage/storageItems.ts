import type { Taking } from "./bytesOf.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";

/** Contains folders and files: a container of blobs, which may be a Data Lake's file system, or a file share. */
export interface StorageHolder {
    /** The id of the saved account. */
    account: string;
    kind: "container" | "share";
    name: string;
}

export const isSameHolder = (one: StorageHolder, other: StorageHolder): boolean =>
    one.account === other.account && one.kind === other.kind && one.name === other.name;

/**
 * A path is the exact name on the service, so blobs may have empty names between their slashes. The path of a folder ends with a slash, and
 * "" is the top level.
 */
export interface StorageItem {
    kind: "folder" | "file";
    path: string;
    /** The other properties are missing if the service doesn't return them. Folders of blobs have only a name. */
    size?: number;
    /** In milliseconds since 1970. */
    changed?: number;
    etag?: string;
    contentType?: string;
    tier?: string;
    /** The tier that it is being moved to from the archive. */
    comingTier?: string;
    isLeased?: boolean;
    /** The file is deleted, but can still be restored. */
    isDeleted?: boolean;
}

export const isFolder = (path: string): boolean => path === "" || path.endsWith("/");

/** Returns the index at which the last part of a path begins. */
const nameAt = (path: string): number => path.slice(0, -1).lastIndexOf("/") + 1;

/** Returns the last part of a path. */
export const nameOf = (path: string): string => path.slice(nameAt(path)).replace(/(?<=.)\/$/s, "");

/** Returns the folder that contains the item. */
export const folderOf = (path: string): string => path.slice(0, nameAt(path));

/** Returns the folder and all its parents, the outermost first. */
export function foldersTo(folder: string): string[] {
    const folders = [""];
    for (let at = folder.indexOf("/"); at >= 0; at = folder.indexOf("/", at + 1)) {
        folders.push(folder.slice(0, at + 1));
    }
    return folders;
}

/** Removes items that are in a folder of the same list. */
export function outermost<Item extends { path: string }>(items: readonly Item[]): Item[] {
    const chosen = new Set(items.map(({ path }) => path));
    return items.filter(({ path }) => !foldersTo(folderOf(path)).some((folder) => folder !== path && chosen.has(folder)));
}

/** Names that can't be used in an address: it would lead to another file. */
const unreachable = /(?:^|\/)\.{1,2}(?:\/|$)|\\/;

/** Must be called before each operation with a path on the service. */
export function checkPath(path: string): void {
    if (unreachable.test(path)) {
        throw new StorageRefusal(
            storageError(
                "unsupported",
                `${path} can't be reached: no part of a path may be "." or "..", or contain a backslash. Use another name.`,
            ),
        );
    }
}

/** Reads the bytes of a file from `from` up to, but not including, `to`. Fails if the file no longer has this etag. */
export type ReadBytes = (
    holder: string,
    path: string,
    from: number,
    to: number,
    etag: string | undefined,
    signal: AbortSignal,
    taking?: Omit<Taking, "signal">,
) => Promise<Uint8Array>;

/** The common operations of blobs, the Data Lake and file shares. Each of them has its own port for the rest. */
export interface StorageProvider {
    /** Returns the direct content of a folder, a page at a time. With `withDeleted`, includes deleted files if the service lists them. */
    list(holder: string, folder: string, signal: AbortSignal, withDeleted?: boolean): AsyncGenerator<StorageItem[]>;
    /** Returns everything in a folder and its subfolders. Files come before the folders that contain them. */
    walk(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    look(holder: string, path: string, signal: AbortSignal): Promise<StorageItem | undefined>;
    makeFolder(holder: string, path: string): Promise<void>;
    /** Renames files and folders, or moves them to another folder. Refuses if the target already exists. */
    rename: {
        /** Whether a rename is a single step that succeeds or fails completely. Otherwise it copies, checks and deletes. */
        isAtomic: boolean;
        run(holder: string, from: string, to: string, signal: AbortSignal, onProgress: (done: number) => void): Promise<void>;
    };
    read: ReadBytes;
    /** Removes a single file or an empty folder. */
    remove(holder: string, path: string, etag?: string): Promise<void>;
}
