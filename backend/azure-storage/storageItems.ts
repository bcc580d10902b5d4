import type { Taking } from "./bytesOf.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";

/** What folders and files lie in: a container of blobs, which may be a Data Lake's file system, or a file share. */
export interface StorageHolder {
    /** The id of the saved account. */
    account: string;
    kind: "container" | "share";
    name: string;
}

export const isSameHolder = (one: StorageHolder, other: StorageHolder): boolean =>
    one.account === other.account && one.kind === other.kind && one.name === other.name;

/**
 * A path is the exact name at the service, so blobs may have empty names between their slashes. That of a folder ends with a
 * slash, and "" is the top.
 */
export interface StorageItem {
    kind: "folder" | "file";
    path: string;
    /** The rest is missing where the service doesn't tell it; folders of blobs have nothing but their name. */
    size?: number;
    /** In milliseconds since 1970. */
    changed?: number;
    etag?: string;
    contentType?: string;
    tier?: string;
    /** The tier that it is on its way to, out of the archive. */
    comingTier?: string;
    isLeased?: boolean;
    /** The service still keeps it, and it can be brought back. */
    isDeleted?: boolean;
}

export const isFolder = (path: string): boolean => path === "" || path.endsWith("/");

/** Where the last part of a path begins. */
const nameAt = (path: string): number => path.slice(0, -1).lastIndexOf("/") + 1;

/** The last part of a path. */
export const nameOf = (path: string): string => path.slice(nameAt(path)).replace(/(?<=.)\/$/s, "");

/** The folder that it lies in. */
export const folderOf = (path: string): string => path.slice(0, nameAt(path));

/** The folder and all that it lies in, the outermost first. */
export function foldersTo(folder: string): string[] {
    const folders = [""];
    for (let at = folder.indexOf("/"); at >= 0; at = folder.indexOf("/", at + 1)) {
        folders.push(folder.slice(0, at + 1));
    }
    return folders;
}

/** Without those that lie in a folder among them. */
export function outermost<Item extends { path: string }>(items: readonly Item[]): Item[] {
    const chosen = new Set(items.map(({ path }) => path));
    return items.filter(({ path }) => !foldersTo(folderOf(path)).some((folder) => folder !== path && chosen.has(folder)));
}

/** An address can't hold these names: it would lead to another file. */
const unreachable = /(?:^|\/)\.{1,2}(?:\/|$)|\\/;

/** Goes before whatever is done with a path at the service. */
export function checkPath(path: string): void {
    if (unreachable.test(path)) {
        throw new StorageRefusal(
            storageError(
                "unsupported",
                `${path} can't be reached: no part of a path may be "." or "..", or have a backslash. Use another name.`,
            ),
        );
    }
}

/** Some bytes of a file, from `from` up to and without `to`, as long as it is still that of the etag. */
export type ReadBytes = (
    holder: string,
    path: string,
    from: number,
    to: number,
    etag: string | undefined,
    signal: AbortSignal,
    taking?: Omit<Taking, "signal">,
) => Promise<Uint8Array>;

/** The same for blobs, the Data Lake and file shares. What only one of them has is in that one's own operations. */
export interface StorageProvider {
    /** What lies directly in a folder, a page at a time. With `withDeleted` also files that are deleted, where the service tells them. */
    list(holder: string, folder: string, signal: AbortSignal, withDeleted?: boolean): AsyncGenerator<StorageItem[]>;
    /** All that lies below a folder, files before the folders that they are in. */
    walk(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    look(holder: string, path: string, signal: AbortSignal): Promise<StorageItem | undefined>;
    makeFolder(holder: string, path: string): Promise<void>;
    /** Files and folders, also to another folder. Refuses where something is there already. */
    rename: {
        /** Whether it happens at once or not at all. Otherwise it copies, checks, and deletes then. */
        isAtomic: boolean;
        run(holder: string, from: string, to: string, signal: AbortSignal, onProgress: (done: number) => void): Promise<void>;
    };
    read: ReadBytes;
    /** A single file, or a folder without anything in it. */
    remove(holder: string, path: string, etag?: string): Promise<void>;
}
