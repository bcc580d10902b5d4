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
    lease?: { state: "leased" | "breaking"; isEndless: boolean };
}

export interface HistoryPort {
    /** The file itself, its versions and its snapshots, deleted ones too, in the service's order. */
    list(holder: StorageHolder, path: string, signal: AbortSignal): AsyncGenerator<FileContent[]>;
}
