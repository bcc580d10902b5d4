import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";

export interface StorageSearch {
    holder: StorageHolder;
    /** Includes its subfolders. */
    folder: string;
    /** Any part of the name of a file or folder, without its path. Letter case doesn't matter. */
    part: string;
}

export interface SearchStep {
    found: StorageItem[];
    /** The number of files and folders searched so far. */
    looked: number;
}

export interface StorageSearchRequests {
    /**
     * Ends when everything has been searched. `from` is 0, or how far a cancelled search had come that should continue. The first part says
     * where the search starts: at 0 if it can't continue.
     */
    search: (search: StorageSearch, from: number) => Lasting<SearchStep>;
}

export const STORAGE_SEARCH_CHANNELS = { search: "storage:search" } as const satisfies Channels<StorageSearchRequests>;
