import { openPromise, type Entry, type ZipFile } from "yauzl";

export interface ZipEntry {
    /** The size in the archive, in bytes. */
    size: number;
    described: Entry;
}

async function openArchive(path: string): Promise<ZipFile> {
    try {
        // Many programs write names in UTF-8 without setting the flag for it, so the library would decode them wrongly.
        return await openPromise(path, { autoClose: false, decodeStrings: false });
    } catch (error) {
        throw (error as NodeJS.ErrnoException).code === undefined
            ? new Error("This file is damaged: the list of its contents is missing at its end.", { cause: error })
            : error;
    }
}

/** Returns the files in an archive by name, from the list at its end. */
export async function zipEntries(path: string): Promise<Map<string, ZipEntry>> {
    const archive = await openArchive(path);
    try {
        const entries = new Map<string, ZipEntry>();
        for await (const entry of archive.eachEntry()) {
            entries.set(entry.fileNameRaw.toString(), { size: entry.compressedSize, described: entry });
        }
        return entries;
    } finally {
        archive.close();
    }
}

/** Yields the content of an entry in pieces, and how much of the entry has been read for each. */
export async function* unpacked(path: string, { size, described }: ZipEntry): AsyncGenerator<{ bytes: Buffer; read: number }> {
    const archive = await openArchive(path);
    try {
        let length = 0;
        for await (const bytes of (await archive.openReadStreamPromise(described)) as AsyncIterable<Buffer>) {
            length += bytes.length;
            yield { bytes, read: (size * length) / described.uncompressedSize };
        }
    } finally {
        archive.close();
    }
}
