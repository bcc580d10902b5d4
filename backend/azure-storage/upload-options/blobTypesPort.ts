import type { FileHeader } from "../properties/propertiesPort.ts";
import type { IfThere } from "../transfers/transferManagerTypes.ts";

/** "block" is the usual type, "append" can only grow, and "page" is used for disks. Only containers support several types. */
export type BlobType = "block" | "append" | "page";

/** The user's choices for the files of an upload. */
export interface UploadOptions {
    ifThere: IfThere;
    blobType: BlobType;
    /** Missing means the account's default. */
    tier?: string;
    /** Missing means that it depends on each file's name. */
    contentType?: string;
    metadata: Record<string, string>;
}

/** The properties of a new file. */
export interface FileProperties extends Omit<UploadOptions, "ifThere" | "contentType"> {
    contentType: string;
    /** The other headers and the tags of a file that is copied. */
    headers?: Partial<Record<Exclude<FileHeader, "contentType">, string>>;
    tags?: Record<string, string>;
}

/** The etag of the file that may be overwritten. With null the file must not exist, and with undefined any file may be overwritten. */
export type Known = string | null | undefined;

/** Called while bytes are being sent, with the number so far. */
export type OnSent = (sent: number) => void;

/**
 * Writes files to a container or a share. A file only appears under its name when all parts have arrived. `job` distinguishes the parts of
 * different uploads.
 */
export interface FileWriter {
    /**
     * Returns the size of a file's parts in bytes. Only the last one may be smaller. An interrupted upload continues with the same size.
     */
    partSizeOf(size: number): number;
    /** Writes a small file in one request. */
    write(
        path: string,
        job: string,
        bytes: Uint8Array,
        properties: FileProperties,
        known: Known,
        signal: AbortSignal,
        onSent: OnSent,
    ): Promise<void>;
    /** Whether the parts have to be sent in order. */
    isInOrder?: boolean;
    /** Returns the indexes of the parts that have arrived, for a file of this size. */
    arrived(path: string, job: string, size: number, signal: AbortSignal): Promise<Set<number>>;
    /** Called before the first part of a new file. Refuses a file that couldn't be completed. */
    begin?(path: string, job: string, size: number, signal: AbortSignal): Promise<void>;
    /** Safe to repeat. */
    writePart(path: string, job: string, part: number, bytes: Uint8Array, signal: AbortSignal, onSent: OnSent): Promise<void>;
    /** Combines the parts to the file. */
    finish(path: string, job: string, size: number, properties: FileProperties, known: Known, signal: AbortSignal): Promise<void>;
    /** Called if the answer to `finish` was lost: whether the existing file is the result. */
    isFinished(path: string, job: string, size: number, known: Known, signal: AbortSignal): Promise<boolean>;
    /** Removes the parts of an unfinished file. */
    discard(path: string, job: string): Promise<void>;
}
