import type { ReadBytes, StorageItem } from "../storageItems.ts";

/** What services do whose folders are items of their own. Their paths end with a slash. */
export interface FolderPort {
    /** What lies directly in a folder. A folder may come twice. */
    level(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    /** Deleted items that lay directly in a folder and can come back, where the service tells them. */
    deletedIn?(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    /** All below a folder, in any order. */
    all(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    /** What has this name, whether a folder or a file was asked for. */
    look(holder: string, path: string, signal: AbortSignal): Promise<StorageItem | undefined>;
    /** With those that it lies in. */
    makeFolder(holder: string, path: string): Promise<void>;
    /** At once, with all that is below. Refuses where something is there already. */
    move(holder: string, from: string, to: string, signal: AbortSignal): Promise<void>;
    read: ReadBytes;
    /** A file, or a folder without anything in it. Refuses where it has another etag. */
    remove(holder: string, path: string, etag?: string): Promise<void>;
}
