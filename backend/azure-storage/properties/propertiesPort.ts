export type FileHeader = "contentType" | "contentEncoding" | "contentLanguage" | "contentDisposition" | "cacheControl";

export type Tier = "Hot" | "Cool" | "Cold" | "Archive";

/** How soon a file comes out of the archive; the service bills "High" at a higher price. */
export type ArchivePriority = "Standard" | "High";

/** All that is known of a file besides its content. */
export interface FileProperties {
    path: string;
    size: number;
    /** In milliseconds since 1970, as all moments here. */
    created?: number;
    changed: number;
    etag: string;
    kind: "block" | "page" | "append";
    headers: Partial<Record<FileHeader, string>>;
    /** The MD5 sum that was saved with the content. */
    contentHash?: Uint8Array;
    metadata: Record<string, string>;
    /** Missing where the service has none, or doesn't show them to this sign-in. */
    tags?: Record<string, string>;
    tier?: string;
    /** It has no tier of its own, and follows the account's. */
    hasUsualTier?: boolean;
    tierChanged?: number;
    /** The tier that it is on its way to, out of the archive. */
    comingTier?: Tier;
    priority?: ArchivePriority;
    isLeased?: boolean;
}

/** The files of one container. Those that only stand for a folder aren't among them. */
export interface PropertiesPort {
    /** Those whose path begins so, a page at a time. */
    below(folder: string, signal: AbortSignal): AsyncGenerator<FileProperties[]>;
    /** Those directly in a folder, a page at a time. */
    within(folder: string, signal: AbortSignal): AsyncGenerator<FileProperties[]>;
    look(path: string, signal: AbortSignal): Promise<FileProperties | undefined>;
    /** Writes all headers anew, and the sum with them. Answers the new etag, as the next does. */
    setHeaders(file: FileProperties, headers: FileProperties["headers"], etag: string): Promise<string>;
    setMetadata(path: string, metadata: Record<string, string>, etag: string): Promise<string>;
    setTags(path: string, tags: Record<string, string>, etag: string): Promise<void>;
    /** The service takes no etag here. */
    setTier(path: string, tier: Tier, priority?: ArchivePriority): Promise<void>;
}
