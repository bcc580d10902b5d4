import { open } from "node:fs/promises";
import { wholePath } from "./folders.ts";

export interface FilePart {
    bytes: Uint8Array;
    /** The size of the complete file, in bytes. */
    size: number;
    /** In milliseconds since 1970. */
    modified: number;
}

/** Reads the given number of bytes from `at` on, or fewer at the end of the file. */
export async function readPart(path: string, at: number, length: number): Promise<FilePart> {
    const file = await open(wholePath(path), "r");
    try {
        const { size, mtimeMs } = await file.stat();
        const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(Math.max(0, Math.min(length, size - at))), { position: at });
        return { bytes: buffer.subarray(0, bytesRead), size, modified: mtimeMs };
    } finally {
        await file.close();
    }
}
