import type { IfThere } from "../transfers/transferManagerTypes.ts";

/** "block" is the usual one; "append" can only grow, "page" is what disks are made of. Only containers have a choice. */
export type BlobType = "block" | "append" | "page";

/** What the user has chosen for the files of an upload. */
export interface UploadOptions {
    ifThere: IfThere;
    blobType: BlobType;
    /** The account's own unless given. */
    tier?: string;
    /** From each file's name unless given. */
    contentType?: string;
    metadata: Record<string, string>;
}

/** What a new file gets. */
export interface FileProperties extends Omit<UploadOptions, "ifThere" | "contentType"> {
    contentType: string;
}

/** A file is only written over if it is still the one of this etag. Null means that none may be there, undefined that any may. */
export type Known = string | null | undefined;

/** Called while bytes go, with how many have gone by now. */
export type OnSent = (sent: number) => void;

/**
 * Writes files to a container or a share. A file whose parts are still coming isn't seen under its name. `job` tells the
 * parts of one upload from those of others.
 */
export interface FileWriter {
    /** The bytes of each part of a file, but for the last one. A file that was broken off goes on with the same. */
    partSizeOf(size: number): number;
    /** A small file at once. */
    write(
        path: string,
        job: string,
        bytes: Uint8Array,
        properties: FileProperties,
        known: Known,
        signal: AbortSignal,
        onSent: OnSent,
    ): Promise<void>;
    /** Whether each part has to wait for the one before. */
    isInOrder?: boolean;
    /** Those parts of a file of this size that have arrived, by their numbers. */
    arrived(path: string, job: string, size: number, signal: AbortSignal): Promise<Set<number>>;
    /** Goes before the first part of a new file. Refuses what could not become the file in the end. */
    begin?(path: string, job: string, size: number, signal: AbortSignal): Promise<void>;
    /** May be done twice. */
    writePart(path: string, job: string, part: number, bytes: Uint8Array, signal: AbortSignal, onSent: OnSent): Promise<void>;
    /** Makes the parts the file. */
    finish(path: string, job: string, size: number, properties: FileProperties, known: Known, signal: AbortSignal): Promise<void>;
    /** After a `finish` without an answer: whether the file that is there came by it. */
    isFinished(path: string, job: string, size: number, known: Known, signal: AbortSignal): Promise<boolean>;
    /** Removes what isn't the file yet. */
    discard(path: string, job: string): Promise<void>;
}
