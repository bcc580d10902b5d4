import type { LeaseState } from "../leases/leasePort.ts";
import type { StorageHolder } from "../storageItems.ts";

/** One content of a file. What is read without either name is the present one. Both are times as the service writes them. */
export interface ContentName {
    version?: string;
    snapshot?: string;
}

export interface FileContent extends ContentName {
    isCurrent: boolean;
    /** In milliseconds since 1970; of a snapshot, when it was made. */
    written: number;
    /** In bytes. */
    size: number;
    etag: string;
    contentType?: string;
    tier?: string;
    /** The tier that it is on its way to, out of the archive. */
    comingTier?: string;
    /** Missing for what isn't deleted. */
    deleted?: { daysLeft?: number };
    /** How the lease on the file stands, whose ever it is. Only the present content has one. */
    lease?: LeaseState;
}

/** What is asked of a content before it replaces another, or is replaced. */
export interface ContentFacts {
    etag: string;
    size: number;
    tier?: string;
    /** Whether the service keeps the content as a version when the file gets another one. */
    isVersion: boolean;
}

export interface HistoryPort {
    /** The file itself, its versions and its snapshots, deleted ones too, in the service's order. */
    list(holder: StorageHolder, path: string, signal: AbortSignal): AsyncGenerator<FileContent[]>;
    /** Nothing where there is no such content. */
    look(holder: StorageHolder, path: string, content: ContentName, signal?: AbortSignal): Promise<ContentFacts | undefined>;
    /** Keeps the present content as a snapshot and gives its name. */
    makeSnapshot(holder: StorageHolder, path: string): Promise<string>;
    /**
     * Gives the file one of its older contents, as long as the present one has the etag; without any there may be none. Tells
     * the share that is done.
     */
    promote(
        holder: StorageHolder,
        path: string,
        content: ContentName,
        present: Pick<ContentFacts, "etag" | "tier"> | undefined,
        onProgress: (share: number) => void,
    ): Promise<void>;
    /** Brings back all that is deleted of the file. */
    undelete(holder: StorageHolder, path: string): Promise<void>;
    /** A version or a snapshot. */
    remove(holder: StorageHolder, path: string, content: ContentName): Promise<void>;
    /** From its beginning, `count` bytes at most, or all. */
    read(
        holder: StorageHolder,
        path: string,
        content: ContentName,
        signal: AbortSignal,
        count?: number,
    ): Promise<AsyncIterable<Uint8Array>>;
}
