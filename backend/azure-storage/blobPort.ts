import type { ReadBytes, StorageItem } from "./storageItems.ts";

/** The properties of a blob, without its name. */
export type BlobProperties = Omit<StorageItem, "kind" | "path">;

export interface Blob extends BlobProperties {
    name: string;
    /** Whether it is only an older state of the blob with this name. */
    isSnapshot?: boolean;
    /** Whether it is only an empty blob that represents the folder with its name, as some programs write them. */
    isMark?: boolean;
    /** The blob in this container that the service copied it from. Only included in lists with snapshots. */
    copiedFrom?: string;
}

/** The operations on blobs that we need. A container has no folders, only blobs whose names may contain slashes. */
export interface BlobPort {
    createContainer(container: string): Promise<void>;
    /** Removes the container with all its content. */
    removeContainer(container: string): Promise<void>;
    /**
     * Returns the blobs whose names begin with the prefix and have no slash after it. Of longer names, returns the part up to the next
     * slash.
     */
    level(
        container: string,
        prefix: string,
        signal: AbortSignal,
        withDeleted?: boolean,
    ): AsyncGenerator<{ blobs: Blob[]; prefixes: string[] }>;
    /** Returns all blobs whose names begin with the prefix, in the order of their names. */
    all(container: string, prefix: string, signal: AbortSignal, others?: "snapshots" | "deleted"): AsyncGenerator<Blob[]>;
    look(container: string, name: string, signal: AbortSignal): Promise<Blob | undefined>;
    /** Creates an empty blob that represents a folder. Refuses if it already exists. */
    makeFolder(container: string, name: string): Promise<void>;
    read: ReadBytes;
    /** Copies on the service, with metadata, tags and tier. Refuses if the target already exists, or if the blob no longer has its etag. */
    copy(container: string, blob: Blob, target: string, signal: AbortSignal): Promise<Blob>;
    /** Whether the container protects its blobs, so that nobody can delete them. */
    isKept(container: string): Promise<boolean>;
    /** Refuses if the blob has another etag. */
    remove(container: string, name: string, etag?: string): Promise<void>;
}
