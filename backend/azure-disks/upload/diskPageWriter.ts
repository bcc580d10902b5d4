/** Writes the content of a disk that is being uploaded. What is never written stays empty. */
export interface DiskPageWriter {
    /** `from` and the length are multiples of 512 bytes, and no more than `largestPages` go at once. */
    write(from: number, bytes: Uint8Array, signal: AbortSignal): Promise<void>;
}
