import type { ReadBytes, StorageItem } from "./storageItems.ts";

/** What is known of a blob besides its name. */
export type BlobProperties = Omit<StorageItem, "kind" | "path">;

export interface Blob extends BlobProperties {
    name: string;
    /** It is only an older state of the blob of this name. */
    isSnapshot?: boolean;
    /** The blob of this container that the service has copied it from. Only a list with snapshots tells. */
    copiedFrom?: string;
}

/** The operations on blobs that we need. A container's blobs have names, which may hold slashes, and no folders. */
export interface BlobPort {
    createContainer(container: string): Promise<void>;
    /** With all that is in it. */
    removeContainer(container: string): Promise<void>;
    /** The blobs whose names begin with the prefix and have no slash behind it, and what the others have up to their next one. */
    level(
        container: string,
        prefix: string,
        signal: AbortSignal,
        withDeleted?: boolean,
    ): AsyncGenerator<{ blobs: Blob[]; prefixes: string[] }>;
    /** All blobs whose names begin with the prefix, in the order of their names. */
    all(container: string, prefix: string, signal: AbortSignal, withSnapshots?: boolean): AsyncGenerator<Blob[]>;
    look(container: string, name: string, signal: AbortSignal): Promise<Blob | undefined>;
    /** Makes an empty blob that stands for a folder. Refuses where there is one. */
    makeFolder(container: string, name: string): Promise<void>;
    read: ReadBytes;
    /** On the service, with metadata, tags and tier. Refuses where the target is there already, or the blob is no longer that of its etag. */
    copy(container: string, blob: Blob, target: string, signal: AbortSignal): Promise<Blob>;
    /** Refuses where it has another etag. */
    remove(container: string, name: string, etag?: string): Promise<void>;
}
