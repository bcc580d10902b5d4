import type { BlobType, FileProperties } from "../upload-options/blobTypesPort.ts";

/** A file to copy, with everything that is copied along with it. */
export interface CopySource extends FileProperties {
    size: number;
    etag: string;
    /** The checksum that the service has computed. Not every file has one. */
    sum?: string;
    /** Archived files can't be read until they are moved to another tier. */
    isArchived: boolean;
}

/** What exists at the target path of a copy. */
export interface CopyDestination {
    type: BlobType;
    size: number;
    /** The same kind of checksum as in the source. */
    sum?: string;
    /** The last copy to this path. */
    copy?: {
        id: string;
        state: "pending" | "success" | "aborted" | "failed";
        /** The path of the source, if it is in the same container. */
        from?: string;
        /** In bytes. */
        done: number;
        why?: string;
    };
}

/** Where files are copied from. */
export interface CopySourcePort {
    look(path: string, signal: AbortSignal): Promise<CopySource | undefined>;
    /** Returns the address from which services read the file by themselves. It is as good as a password. Missing if they can't. */
    addressOf?: (path: string) => Promise<string>;
}

/** Copies files by itself, without sending them through this computer. */
export interface CopyTargetPort {
    look(path: string, signal: AbortSignal): Promise<CopyDestination | undefined>;
    /** Copies everything or nothing. Only for block blobs of up to 256 MB. */
    copyAtOnce(address: string, source: CopySource, to: string, mayReplace: boolean, signal: AbortSignal): Promise<void>;
    /** Starts a copy that continues without us. The target is incomplete until it ends. */
    begin(address: string, source: Partial<CopySource>, to: string, mayReplace: boolean, signal: AbortSignal): Promise<void>;
    /** Returns the address of one of this port's own files, for a copy within the account. */
    addressOf(path: string): string;
    /** Whether the container protects its files, so that a temporary one could never be removed. */
    isKept(): Promise<boolean>;
    /** Stops a running copy. */
    stop(path: string, copy: string): Promise<void>;
    remove(path: string): Promise<void>;
}
