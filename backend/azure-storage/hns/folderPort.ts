import type { ReadBytes, StorageItem } from "../storageItems.ts";

/** The operations of services with real folders. The paths of folders end with a slash. */
export interface FolderPort {
    /** Returns the direct content of a folder. A folder may be listed twice. */
    level(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    /** Returns deleted items from a folder that can be restored, if the service lists them. */
    deletedIn?(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    /** Returns everything in a folder, including its subfolders, in any order. */
    all(holder: string, folder: string, signal: AbortSignal): AsyncGenerator<StorageItem[]>;
    /** Returns the folder or file with this name, no matter which of them the path asks for. */
    look(holder: string, path: string, signal: AbortSignal): Promise<StorageItem | undefined>;
    /** Also creates missing parent folders. */
    makeFolder(holder: string, path: string): Promise<void>;
    /** Moves the item and all its content in one step. Refuses if the target already exists. */
    move(holder: string, from: string, to: string, signal: AbortSignal): Promise<void>;
    read: ReadBytes;
    /** Removes a file or an empty folder. Refuses if it has another etag. */
    remove(holder: string, path: string, etag?: string): Promise<void>;
}
