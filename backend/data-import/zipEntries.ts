import { createReadStream } from "node:fs";
import { open } from "node:fs/promises";
import { createInflateRaw } from "node:zlib";

export interface ZipEntry {
    isPacked: boolean;
    /** How many bytes it takes in the archive. */
    size: number;
    at: number;
}

const endSign = Buffer.from("PK\x05\x06", "latin1");
const entrySign = 0x02014b50;
const entryHead = 46;
const localHead = 30;
const deflated = 8;
/** The end of an archive with the longest comment that it may have. */
const longestEnd = 65_557;
/** Sizes of this many bytes stand elsewhere, in archives over 4 GB. */
const elsewhere = 0xffffffff;
const pieceSize = 1 << 16;

/** Behind the file's end there is nothing; before its start (a negative `at`) it begins from its end. */
async function readAt(path: string, at: number, length: number): Promise<{ bytes: Buffer; size: number }> {
    const file = await open(path);
    try {
        const { size } = await file.stat();
        const from = at < 0 ? Math.max(0, size + at) : at;
        const { buffer, bytesRead } = await file.read(Buffer.alloc(Math.max(0, Math.min(length, size - from))), 0, undefined, from);
        return { bytes: buffer.subarray(0, bytesRead), size };
    } finally {
        await file.close();
    }
}

/** The files in an archive by their names, as the list at its end has them. */
export async function zipEntries(path: string): Promise<Map<string, ZipEntry>> {
    const { bytes: end, size } = await readAt(path, -longestEnd, longestEnd);
    const sign = end.lastIndexOf(endSign);
    if (sign < 0 || end.length - sign < 22) {
        throw new Error("This file is damaged: the list of its contents is missing at its end.");
    }
    const [length, start] = [end.readUInt32LE(sign + 12), end.readUInt32LE(sign + 16)];
    if (start === elsewhere || length > size) {
        throw new Error("This file is larger than 4 GB or damaged. Save the sheet as CSV and import that.");
    }
    const { bytes: list } = await readAt(path, start, length);
    const entries = new Map<string, ZipEntry>();
    for (let at = 0; at + entryHead <= list.length && list.readUInt32LE(at) === entrySign;) {
        const nameEnd = at + entryHead + list.readUInt16LE(at + 28);
        entries.set(list.toString("utf8", at + entryHead, nameEnd), {
            isPacked: list.readUInt16LE(at + 10) === deflated,
            size: list.readUInt32LE(at + 20),
            at: list.readUInt32LE(at + 42),
        });
        at = nameEnd + list.readUInt16LE(at + 30) + list.readUInt16LE(at + 32);
    }
    return entries;
}

/** What an entry holds, in pieces, and how much of the entry has been read for them. */
export async function* unpacked(path: string, { at, size, isPacked }: ZipEntry): AsyncGenerator<{ bytes: Buffer; read: number }> {
    if (size === 0) {
        return;
    }
    const { bytes: head } = await readAt(path, at, localHead);
    const start = at + localHead + head.readUInt16LE(26) + head.readUInt16LE(28);
    const source = createReadStream(path, { start, end: start + size - 1, highWaterMark: pieceSize });
    const inflate = isPacked ? source.pipe(createInflateRaw({ chunkSize: pieceSize })) : undefined;
    source.once("error", (error) => inflate?.destroy(error));
    try {
        for await (const bytes of (inflate ?? source) as AsyncIterable<Buffer>) {
            yield { bytes, read: source.bytesRead };
        }
    } finally {
        source.destroy();
        inflate?.destroy();
    }
}
