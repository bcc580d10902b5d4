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
    /** Ends when everything has been searched. A cancelled search continues where it stopped, unless `isAnew` is set. */
    search: (search: StorageSearch, isAnew: boolean) => Lasting<SearchStep>;
}

export const STORAGE_SEARCH_CHANNELS = { search: "storage:search" } as const satisfies Channels<StorageSearchRequests>;
