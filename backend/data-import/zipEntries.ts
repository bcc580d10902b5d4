import { openPromise, type Entry, type ZipFile } from "yauzl";

export interface ZipEntry {
    /** How many bytes it takes in the archive. */
    size: number;
    described: Entry;
}

async function openArchive(path: string): Promise<ZipFile> {
    try {
        // Many programs write names in UTF-8 without saying so, which the library wouldn't believe.
        return await openPromise(path, { autoClose: false, decodeStrings: false });
    } catch (error) {
        throw (error as NodeJS.ErrnoException).code === undefined
            ? new Error("This file is damaged: the list of its contents is missing at its end.", { cause: error })
            : error;
    }
}

/** The files in an archive by their names, as the list at its end has them. */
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

/** What an entry holds, in pieces, and how much of the entry has been read for them. */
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
