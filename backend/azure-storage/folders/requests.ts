import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";

/** How much some folders contain. */
export interface StorageAmount {
    files: number;
    bytes: number;
    /** The number of files with a lease, and how many of these leases are Pelquin's own. */
    leased: number;
    held: number;
}

export interface StorageFolderRequests {
    /** Sends the direct content of a folder, a page at a time. */
    list: (holder: StorageHolder, folder: string, withDeleted: boolean) => Lasting<StorageItem[]>;
    look: (holder: StorageHolder, path: string) => Lasting<never, StorageItem | undefined>;
    /** Counts files, including everything in folders, and sends the progress. Ends early when `most` files have been found. */
    count: (holder: StorageHolder, paths: string[], most?: number) => Lasting<StorageAmount, StorageAmount>;
    makeFolder: (holder: StorageHolder, path: string) => void;
    /** Whether a rename is a single step. Otherwise it copies, checks and deletes. */
    isRenameAtomic: (holder: StorageHolder) => boolean;
    /** Sends the number of files that are done. */
    rename: (holder: StorageHolder, from: string, to: string) => Lasting<number>;
    /** Returns the first bytes of a file. */
    readStart: (holder: StorageHolder, file: StorageItem, most: number) => Lasting<never, Uint8Array>;
    createContainer: (account: string, name: string) => void;
    removeContainer: (account: string, name: string) => void;
}

export const STORAGE_FOLDER_CHANNELS = {
    list: "storage:folders:list",
    look: "storage:folders:look",
    count: "storage:folders:count",
    makeFolder: "storage:folders:make-folder",
    isRenameAtomic: "storage:folders:is-rename-atomic",
    rename: "storage:folders:rename",
    readStart: "storage:folders:read-start",
    createContainer: "storage:folders:create-container",
    removeContainer: "storage:folders:remove-container",
} as const satisfies Channels<StorageFolderRequests>;
