import type { LeaseState } from "../leases/leasePort.ts";
import type { StorageHolder } from "../storageItems.ts";

/** Identifies one content of a file: the current one if both are missing. Both are times as the service writes them. */
export interface ContentName {
    version?: string;
    snapshot?: string;
}

export interface FileContent extends ContentName {
    isCurrent: boolean;
    /** In milliseconds since 1970. For a snapshot, the time when it was created. */
    written: number;
    /** In bytes. */
    size: number;
    etag: string;
    contentType?: string;
    tier?: string;
    /** The tier that it is being moved to from the archive. */
    comingTier?: string;
    /** Missing if it isn't deleted. */
    deleted?: { daysLeft?: number };
    /** The state of the lease on the file, no matter who has it. Only the current content has one. */
    lease?: LeaseState;
}

/** What we check before a content replaces another or is replaced. */
export interface ContentFacts {
    etag: string;
    size: number;
    tier?: string;
    /** Whether the service keeps this content as a version when the file gets a new one. */
    isVersion: boolean;
}

export interface HistoryPort {
    /** Returns the file itself, its versions and its snapshots, including deleted ones, in the order of the service. */
    list(holder: StorageHolder, path: string, signal: AbortSignal): AsyncGenerator<FileContent[]>;
    /** Returns nothing if this content doesn't exist. */
    look(holder: StorageHolder, path: string, content: ContentName, signal?: AbortSignal): Promise<ContentFacts | undefined>;
    /** Saves the current content as a snapshot and returns its name. */
    makeSnapshot(holder: StorageHolder, path: string): Promise<string>;
    /**
     * Replaces the file's content with an older one, if the current content still has the given etag. Without an etag, the file must not
     * exist. Reports the share that is done.
     */
    promote(
        holder: StorageHolder,
        path: string,
        content: ContentName,
        present: Pick<ContentFacts, "etag" | "tier"> | undefined,
        onProgress: (share: number) => void,
    ): Promise<void>;
    /** Restores everything that was deleted of the file. */
    undelete(holder: StorageHolder, path: string): Promise<void>;
    /** Removes a version or a snapshot. */
    remove(holder: StorageHolder, path: string, content: ContentName): Promise<void>;
    /** Reads from the beginning, at most `count` bytes if given. */
    read(
        holder: StorageHolder,
        path: string,
        content: ContentName,
        signal: AbortSignal,
        count?: number,
    ): Promise<AsyncIterable<Uint8Array>>;
}
