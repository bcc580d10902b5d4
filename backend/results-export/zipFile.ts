import { once } from "node:events";
import type { FileHandle } from "node:fs/promises";
import { crc32, createDeflateRaw } from "node:zlib";

/** Entries of a ZIP file say their sizes behind themselves, and their names are in UTF-8. */
const flags = 0x0808;
const version = 20;
const deflated = 8;
/** 1 January 1980, the first day that a ZIP file knows. */
const date = 0x21;

interface WrittenEntry {
    name: Buffer;
    sum: number;
    packed: number;
    size: number;
    at: number;
}

export interface ZipEntry {
    /** Settles when more may follow. */
    write(text: string): Promise<void>;
    /** Bytes until now. */
    size(): number;
    end(): Promise<void>;
}

export interface ZipFile {
    /** One after the other. `level` says how hard it is packed, from 1 to 9. */
    entry(name: string, level?: number): Promise<ZipEntry>;
    end(): Promise<void>;
}

/** What an entry's head and the list at the end say alike. */
function describe(head: Buffer, from: number, { name }: Pick<WrittenEntry, "name">): void {
    head.writeUInt16LE(version, from);
    head.writeUInt16LE(flags, from + 2);
    head.writeUInt16LE(deflated, from + 4);
    head.writeUInt16LE(date, from + 8);
    head.writeUInt16LE(name.length, from + 22);
}

/** Writes a ZIP file from front to back, with nothing held in memory. It has no room beyond 4 GiB. */
export function createZipFile(file: FileHandle): ZipFile {
    const entries: WrittenEntry[] = [];
    let at = 0;
    const put = async (bytes: Buffer): Promise<void> => {
        at += bytes.length;
        await file.appendFile(bytes);
    };
    return {
        async entry(name, level = 6) {
            const entry: WrittenEntry = { name: Buffer.from(name), sum: 0, packed: 0, size: 0, at };
            const head = Buffer.alloc(30);
            head.writeUInt32LE(0x04034b50);
            describe(head, 4, entry);
            await put(Buffer.concat([head, entry.name]));
            const deflate = createDeflateRaw({ level, chunkSize: 1 << 18 });
            const copy = async (): Promise<void> => {
                for await (const bytes of deflate as AsyncIterable<Buffer>) {
                    entry.packed += bytes.length;
                    await put(bytes);
                }
            };
            const copied = copy();
            // Whoever writes next is told of a full disk. Until then nobody listens.
            copied.catch(() => {});
            return {
                size: () => entry.size,
                async write(text) {
                    const bytes = Buffer.from(text);
                    entry.sum = crc32(bytes, entry.sum);
                    entry.size += bytes.length;
                    if (!deflate.write(bytes)) {
                        await Promise.race([once(deflate, "drain"), copied]);
                    }
                },
                async end() {
                    deflate.end();
                    await copied;
                    const tail = Buffer.alloc(16);
                    [0x08074b50, entry.sum, entry.packed, entry.size].forEach((value, index) => tail.writeUInt32LE(value, index * 4));
                    await put(tail);
                    entries.push(entry);
                },
            };
        },
        async end() {
            const start = at;
            for (const entry of entries) {
                const head = Buffer.alloc(46);
                head.writeUInt32LE(0x02014b50);
                head.writeUInt16LE(version, 4);
                describe(head, 6, entry);
                [entry.sum, entry.packed, entry.size].forEach((value, index) => head.writeUInt32LE(value, 16 + index * 4));
                head.writeUInt32LE(entry.at, 42);
                await put(Buffer.concat([head, entry.name]));
            }
            const end = Buffer.alloc(22);
            end.writeUInt32LE(0x06054b50);
            end.writeUInt16LE(entries.length, 8);
            end.writeUInt16LE(entries.length, 10);
            end.writeUInt32LE(at - start, 12);
            end.writeUInt32LE(start, 16);
            await put(end);
        },
    };
}
