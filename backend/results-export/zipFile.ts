import { once } from "node:events";
import type { FileHandle } from "node:fs/promises";
import { PassThrough } from "node:stream";
import { ZipFile as Packer } from "yazl";

/** The number of bytes that may wait to be compressed. */
const room = 1 << 18;
/** The earliest date in a ZIP file. With a fixed date, the same content always produces the same file. */
const mtime = new Date(1980, 0, 1);

export interface ZipEntry {
    /** Settles when more can be written. */
    write(text: string): Promise<void>;
    /** The number of bytes so far. */
    size(): number;
    end(): Promise<void>;
}

export interface ZipFile {
    /** Entries must be written one after another. `level` is the compression level, from 1 to 9. */
    entry(name: string, level?: number): ZipEntry;
    end(): Promise<void>;
}

/** The compressed pieces are small, so many are written together. */
async function copy(source: NodeJS.ReadableStream, file: FileHandle): Promise<void> {
    let pieces: Buffer[] = [];
    let length = 0;
    for await (const bytes of source as AsyncIterable<Buffer>) {
        pieces.push(bytes);
        length += bytes.length;
        if (length >= room) {
            await file.appendFile(Buffer.concat(pieces));
            [pieces, length] = [[], 0];
        }
    }
    await file.appendFile(Buffer.concat(pieces));
}

/** Writes a ZIP file from beginning to end, without keeping it in memory. */
export function createZipFile(file: FileHandle): ZipFile {
    const packer = new Packer();
    const written = copy(packer.outputStream, file);
    // The next write reports a full disk. Until then, nothing handles the error.
    written.catch(() => {});
    return {
        entry(name, compressionLevel = 6) {
            const content = new PassThrough({ highWaterMark: room });
            let size = 0;
            packer.addReadStreamLazy(name, { mtime, forceDosTimestamp: true, compressionLevel }, (give) => give(undefined, content));
            return {
                size: () => size,
                async write(text) {
                    const bytes = Buffer.from(text);
                    size += bytes.length;
                    if (!content.write(bytes)) {
                        await Promise.race([once(content, "drain"), written]);
                    }
                },
                async end() {
                    content.end();
                    await Promise.race([once(content, "end"), written]);
                },
            };
        },
        async end() {
            packer.end();
            await written;
        },
    };
}
