import { storageError, StorageRefusal } from "./storageErrors.ts";

/** How the bytes of an answer are read. */
export interface Taking {
    signal: AbortSignal;
    /** If given, the bytes are written into this buffer. */
    into?: Buffer;
    /** Called as bytes arrive, with the number received so far. */
    onProgress?: (arrived: number) => void;
}

/** Returns the bytes of an answer. `length` bytes are expected, but there may be fewer. */
export async function bytesOf(
    answer: NodeJS.ReadableStream,
    length: number,
    { signal, into: bytes = Buffer.allocUnsafe(length), onProgress }: Taking,
): Promise<Uint8Array> {
    let end = 0;
    try {
        for await (const part of answer as AsyncIterable<Buffer>) {
            end += part.copy(bytes, end);
            onProgress?.(end);
        }
    } catch (error) {
        // The client reports a broken connection in the same way as a cancel.
        throw signal.aborted
            ? error
            : new StorageRefusal(storageError("unreachable", "The connection to the service was lost in the middle of the file."));
    }
    return bytes.subarray(0, end);
}
