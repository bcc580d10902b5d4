import type { BlobType, FileProperties } from "../upload-options/blobTypesPort.ts";

/** A file that is copied, with all that goes along. */
export interface CopySource extends FileProperties {
    size: number;
    etag: string;
    /** What the service has computed of the content; not every file has one. */
    sum?: string;
    tags?: Record<string, string>;
    /** Until it has another tier nobody can read it. */
    isArchived: boolean;
}

/** What stands at a path where a copy goes. */
export interface CopyDestination {
    type: BlobType;
    size: number;
    /** As the source's. */
    sum?: string;
    /** The last copy that went there. */
    copy?: {
        id: string;
        state: "pending" | "success" | "aborted" | "failed";
        /** The path that it came from, where that lies in the same container. */
        from?: string;
        /** In bytes. */
        done: number;
        why?: string;
    };
}

/** Where files are copied from. */
export interface CopySourcePort {
    look(path: string, signal: AbortSignal): Promise<CopySource | undefined>;
    /** Where services read the file by themselves. It is as good as a password. Missing where they can't. */
    addressOf?: (path: string) => Promise<string>;
}

/** Where the service copies files to without any help. */
export interface CopyTargetPort {
    look(path: string, signal: AbortSignal): Promise<CopyDestination | undefined>;
    /** All or nothing, for block blobs of up to 256 MB. */
    copyAtOnce(address: string, source: CopySource, to: string, mayReplace: boolean, signal: AbortSignal): Promise<void>;
    /** Begins a copy that goes on without us. What is there meanwhile isn't whole. */
    begin(address: string, source: Partial<CopySource>, to: string, mayReplace: boolean, signal: AbortSignal): Promise<void>;
    /** Where this port's own files are read for a copy within the account. */
    addressOf(path: string): string;
    /** Ends a copy that goes on. */
    stop(path: string, copy: string): Promise<void>;
    remove(path: string): Promise<void>;
}
