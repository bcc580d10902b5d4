import { once } from "node:events";
import type { FileHandle } from "node:fs/promises";
import { PassThrough } from "node:stream";
import { ZipFile as Packer } from "yazl";

/** Bytes that may wait for being packed. */
const room = 1 << 18;
/** The first day that a ZIP file knows: the same content gives the same file at any time. */
const mtime = new Date(1980, 0, 1);

export interface ZipEntry {
    /** Settles when more may follow. */
    write(text: string): Promise<void>;
    /** Bytes until now. */
    size(): number;
    end(): Promise<void>;
}

export interface ZipFile {
    /** One after the other. `level` says how hard it is packed, from 1 to 9. */
    entry(name: string, level?: number): ZipEntry;
    end(): Promise<void>;
}

/** The packed pieces are small, so many go together. */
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

/** Writes a ZIP file from front to back, with nothing held in memory. */
export function createZipFile(file: FileHandle): ZipFile {
    const packer = new Packer();
    const written = copy(packer.outputStream, file);
    // A full disk is told to the next one who writes. Until then nobody listens.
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
