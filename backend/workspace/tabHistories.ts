import { open, readFile, rm } from "node:fs/promises";
import { replaceFile } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import { LONGEST_HISTORY } from "./requests.ts";

/** Keeps bytes that grow at their end, so that a key press costs the disk no more than itself. */
export interface Histories {
    read(path: string): Promise<Uint8Array>;
    /** Puts the bytes at `from` and cuts off what was there and behind. */
    write(path: string, bytes: Uint8Array, from: number): Promise<void>;
    remove(path: string): Promise<void>;
}

const megabytes = (length: number): string => `${Math.ceil(length / (1 << 20))} MB`;

async function goOn(path: string, bytes: Uint8Array, from: number): Promise<void> {
    const file = await open(path, "a", 0o600);
    try {
        const { size } = await file.stat();
        if (from > size) {
            throw new Error(`The history of this tab ends at byte ${size}, so it can't go on at ${from}. Write it from its start.`);
        }
        await file.truncate(from);
        try {
            await file.writeFile(bytes);
            await file.datasync();
        } catch (error) {
            await file.truncate(from);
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
                    if (error.code === "ENOENT") {
                        return new Uint8Array();
                    }
                    throw error;
                }),
            ),
        async write(path, bytes, from) {
            if (!(bytes instanceof Uint8Array) || !Number.isSafeInteger(from) || from < 0) {
                throw new TypeError("A history is written as bytes, from a place that counts from 0.");
            }
            const length = from + bytes.length;
            if (length > LONGEST_HISTORY) {
                const message = `The history of a tab takes up to ${megabytes(LONGEST_HISTORY)}; this one would have ${megabytes(length)}. Leave its oldest part out.`;
                throw Object.assign(new RangeError(message), { kind: "too_large" });
            }
            await turns.take(path, () => (from === 0 ? replaceFile(path, bytes) : goOn(path, bytes, from)));
        },
        remove: (path) => turns.take(path, () => rm(path, { force: true })),
    };
}
