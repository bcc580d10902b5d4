import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";

export interface StorageSearch {
    holder: StorageHolder;
    /** Everything below it is looked at. */
    folder: string;
    /** Any part of a file's or folder's own name; letter case doesn't count. */
    part: string;
}

export interface SearchStep {
    found: StorageItem[];
    /** Files and folders looked at since the search began. */
    looked: number;
}

export interface StorageSearchRequests {
    /** Ends when all has been looked at. One that was cancelled goes on where it stood, unless it is wanted anew. */
    search: (search: StorageSearch, isAnew: boolean) => Lasting<SearchStep>;
}

export const STORAGE_SEARCH_CHANNELS = { search: "storage:search" } as const satisfies Channels<StorageSearchRequests>;
