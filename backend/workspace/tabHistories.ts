/*
 * Keeps each tab history as a file of bytes that is either replaced as a whole or cut at a
 * position and continued from there. Reads, writes and removals of the same path go through shared
 * turns, so that they don't overlap. Type, position and final length are checked before a write
 * waits for its turn.
 */
import { open, readFile, rm, truncate } from "node:fs/promises";
import { patiently, replaceFile } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import { LONGEST_HISTORY } from "./requests.ts";

/** Stores bytes that grow at the end, so that a key press writes only the new bytes. */
export interface Histories {
    read(path: string): Promise<Uint8Array>;
    /** Writes the bytes at `from` and removes everything after them. */
    write(path: string, bytes: Uint8Array, from: number): Promise<void>;
    remove(path: string): Promise<void>;
}

/**
 * Rounds up, so that a history one byte over the limit is shown as 33 MB and not as 32 MB.
 */
const megabytes = (length: number): string => `${Math.ceil(length / (1 << 20))} MB`;

async function goOn(path: string, bytes: Uint8Array, from: number): Promise<void> {
    // Append mode creates a missing file and writes at its current end, which is `from` once the
    // file has been cut.
    const file = await open(path, "a", 0o600);
    try {
        const { size } = await file.stat();
        // Cutting at a position beyond the end would lengthen the file with zero bytes. `from`
        // equal to the size is a plain append.
        if (from > size) {
            throw new Error(`The history of this tab ends at byte ${size}, so it can't continue at ${from}. Write it from the start.`);
        }
        // Windows doesn't let a file be cut through a handle that can only append.
        await truncate(path, from);
        try {
            await file.writeFile(bytes);
            await file.datasync();
        } catch (error) {
            // Removes whatever part of the new bytes was written, so that the file ends at `from`
            // again. The old bytes after `from` are already gone.
            await truncate(path, from);
            throw error;
        }
    } finally {
        await file.close();
    }
}

export function createHistories(): Histories {
    const turns = createTurns();
    return {
        read: (path) =>
            turns.take(path, () =>
                readFile(path).catch((error: NodeJS.ErrnoException) => {
                    // A tab without a history file has an empty history; other errors reach the
                    // caller.
                    if (error.code === "ENOENT") {
                        return new Uint8Array();
                    }
                    throw error;
                }),
            ),
        async write(path, bytes, from) {
            if (!(bytes instanceof Uint8Array) || !Number.isSafeInteger(from) || from < 0) {
                throw new TypeError("Writing a history needs bytes, and a position from 0.");
            }
            // The final size, since everything after `from` is removed: 20 bytes written 10 bytes
            // before the limit are refused.
            const length = from + bytes.length;
            if (length > LONGEST_HISTORY) {
                const message = `The history of a tab can have up to ${megabytes(LONGEST_HISTORY)}; this one would have ${megabytes(length)}. Leave out its oldest part.`;
                throw Object.assign(new RangeError(message), { kind: "too_large" });
            }
            await turns.take(path, () => (from === 0 ? replaceFile(path, bytes) : goOn(path, bytes, from)));
        },
        remove: (path) => turns.take(path, () => rm(path, patiently)),
    };
}
