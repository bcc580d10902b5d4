/** Writes the content of a disk that is being uploaded. Parts that are never written stay empty. */
export interface DiskPageWriter {
    /** `from` and the length must be multiples of 512 bytes, and no more than 4 MB are written at once. */
    write(from: number, bytes: Uint8Array, signal: AbortSignal): Promise<void>;
}
