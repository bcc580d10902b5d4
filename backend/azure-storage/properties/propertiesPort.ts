export type FileHeader = "contentType" | "contentEncoding" | "contentLanguage" | "contentDisposition" | "cacheControl";

export type Tier = "Hot" | "Cool" | "Cold" | "Archive";

/** How fast a file is restored from the archive. The service charges more for "High". */
export type ArchivePriority = "Standard" | "High";

/** Everything about a file except its content. */
export interface FileProperties {
    path: string;
    size: number;
    /** In milliseconds since 1970, like all times here. */
    created?: number;
    changed: number;
    etag: string;
    kind: "block" | "page" | "append";
    headers: Partial<Record<FileHeader, string>>;
    /** The MD5 checksum that was saved with the content. */
    contentHash?: Uint8Array;
    metadata: Record<string, string>;
    /** Missing if the service has no tags, or doesn't show them to this sign-in. */
    tags?: Record<string, string>;
    tier?: string;
    /** Whether it uses the account's default tier. */
    hasUsualTier?: boolean;
    tierChanged?: number;
    /** The tier that it is being moved to from the archive. */
    comingTier?: Tier;
    priority?: ArchivePriority;
    isLeased?: boolean;
}

/** The files of one container, without blobs that only represent a folder. */
export interface PropertiesPort {
    /** Returns the files whose path begins with `folder`, a page at a time. */
    below(folder: string, signal: AbortSignal): AsyncGenerator<FileProperties[]>;
    /** Returns the files directly in a folder, a page at a time. */
    within(folder: string, signal: AbortSignal): AsyncGenerator<FileProperties[]>;
    look(path: string, signal: AbortSignal): Promise<FileProperties | undefined>;
    /** Replaces all headers and the checksum. Returns the new etag, like `setMetadata`. */
    setHeaders(file: FileProperties, headers: FileProperties["headers"], etag: string): Promise<string>;
    setMetadata(path: string, metadata: Record<string, string>, etag: string): Promise<string>;
    setTags(path: string, tags: Record<string, string>, etag: string): Promise<void>;
    /** The service accepts no etag here. */
    setTier(path: string, tier: Tier, priority?: ArchivePriority): Promise<void>;
}
