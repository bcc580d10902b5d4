import { storageError, StorageRefusal } from "./storageErrors.ts";

/** How the bytes of an answer are taken. */
export interface Taking {
    signal: AbortSignal;
    /** They come in here, if that is given. */
    into?: Buffer;
    /** Called as they come, with how many there are by now. */
    onProgress?: (arrived: number) => void;
}

/** The bytes of an answer, of which `length` are expected. There may be fewer. */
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
        // The client tells a broken connection in the same way as a cancel.
        throw signal.aborted
            ? error
            : new StorageRefusal(storageError("unreachable", "The connection to the service broke in the middle of the file."));
    }
    return bytes.subarray(0, end);
}
