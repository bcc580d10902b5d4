import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";

/** How much there is below some folders. */
export interface StorageAmount {
    files: number;
    bytes: number;
    /** Files that are leased, whoever holds it, and how many of these leases are Pelquin's own. */
    leased: number;
    held: number;
}

export interface StorageFolderRequests {
    /** What lies directly in a folder, a page at a time. */
    list: (holder: StorageHolder, folder: string, withDeleted: boolean) => Lasting<StorageItem[]>;
    look: (holder: StorageHolder, path: string) => Lasting<never, StorageItem | undefined>;
    /** Counts the files of some paths, folders with all that is below them, and tells how far it is. */
    count: (holder: StorageHolder, paths: string[]) => Lasting<StorageAmount, StorageAmount>;
    makeFolder: (holder: StorageHolder, path: string) => void;
    /** Whether a rename happens at once. Otherwise it copies, checks and deletes. */
    isRenameAtomic: (holder: StorageHolder) => boolean;
    /** Tells how many files are done. */
    rename: (holder: StorageHolder, from: string, to: string) => Lasting<number>;
    /** The first bytes of a file. */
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
