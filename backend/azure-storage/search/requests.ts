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
     * Ends when everything has been searched. With `goesOn`, a cancelled search continues where it stopped, if that is still known. The first
     * part tells how many files and folders had been searched by then. If that is 0, the search begins again.
     */
    search: (search: StorageSearch, goesOn: boolean) => Lasting<SearchStep>;
}

export const STORAGE_SEARCH_CHANNELS = { search: "storage:search" } as const satisfies Channels<StorageSearchRequests>;
