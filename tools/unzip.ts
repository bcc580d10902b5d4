/*
 * Walks the archive's central directory, found from its end record, and inflates each listed entry
 * in memory.
 */
import { inflateRawSync } from "node:zlib";

/** The texts in a ZIP file, by name. */
export function unzip(file: Buffer): Record<string, string> {
    const entries: Record<string, string> = {};
    // The end record follows all entries, so the search runs backwards.
    const end = file.lastIndexOf(Buffer.from([0x50, 0x4b, 5, 6]));
    for (let count = file.readUInt16LE(end + 10), at = file.readUInt32LE(end + 16); count > 0; count--) {
        const [packed, nameLength, extraLength, commentLength, start] = [
            file.readUInt32LE(at + 20),
            file.readUInt16LE(at + 28),
            file.readUInt16LE(at + 30),
            file.readUInt16LE(at + 32),
            file.readUInt32LE(at + 42),
        ];
        const name = file.toString("utf8", at + 46, at + 46 + nameLength);
        // The local header's extra field can differ in length from the directory's, so both
        // lengths are read again here: start 100, name 8 and extra 0 give 138.
        const from = start + 30 + file.readUInt16LE(start + 26) + file.readUInt16LE(start + 28);
        entries[name] = inflateRawSync(file.subarray(from, from + packed)).toString();
        at += 46 + nameLength + extraLength + commentLength;
    }
    return entries;
}
