import { createReadStream } from "node:fs";
import { isUtf8 } from "node:buffer";
import type { Encoding } from "./encodingNames.ts";

/** What a file's first bytes say of it, if they do. */
function markedEncoding([first, second, third]: Uint8Array): Encoding | undefined {
    if (first === 0xff && second === 0xfe) {
        return "utf-16le";
    }
    if (first === 0xfe && second === 0xff) {
        return "utf-16be";
    }
    return first === 0xef && second === 0xbb && third === 0xbf ? "utf-8" : undefined;
}

/** In UTF-16 every other byte of most texts is zero. */
function withZeros(start: Uint8Array): Encoding | undefined {
    const zeros = [0, 0] as [number, number];
    start.forEach((byte, at) => {
        zeros[at % 2]! += byte === 0 ? 1 : 0;
    });
    const [most, least] = [Math.max(...zeros), Math.min(...zeros)];
    return most > start.length / 8 && least * 10 <= most ? (zeros[1] > zeros[0] ? "utf-16le" : "utf-16be") : undefined;
}

/** How many bytes at the end begin a character of UTF-8 without finishing it. */
function begunAtEnd(bytes: Uint8Array): number {
    for (let back = 1; back <= Math.min(3, bytes.length); back++) {
        const byte = bytes[bytes.length - back]!;
        if (byte >= 0xc0) {
            const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2;
            return length > back ? back : 0;
        }
        if (byte < 0x80) {
            return 0;
        }
    }
    return 0;
}

export interface FoundEncoding {
    encoding: Encoding;
    /** A word's bytes where nothing in the file tells its encoding: only a person sees which one is right. */
    word?: Uint8Array;
}

/** How much around a strange letter people need to see. */
const longestWord = 24;

/** Signs and digits end a word, but for "-" and "'". */
const isEnd = (byte: number): boolean => byte < 0x41 && byte !== 0x2d && byte !== 0x27;

function wordAround(bytes: Uint8Array): Uint8Array {
    const at = bytes.findIndex((byte) => byte >= 0x80);
    let from = at;
    while (from > 0 && at - from < longestWord && !isEnd(bytes[from - 1]!)) {
        from--;
    }
    let to = at;
    while (to < bytes.length && to - at < longestWord && !isEnd(bytes[to]!)) {
        to++;
    }
    return Uint8Array.from(bytes.subarray(from, to));
}

/** Finds an encoding piece by piece. */
class EncodingSearch {
    private rest: Uint8Array = new Uint8Array();
    private isFirst = true;

    /** Answers when this piece has told it. */
    add(piece: Uint8Array): FoundEncoding | undefined {
        if (this.isFirst) {
            this.isFirst = false;
            const told = markedEncoding(piece) ?? withZeros(piece.subarray(0, 4096));
            if (told) {
                return { encoding: told };
            }
        }
        const bytes = this.rest.length > 0 ? Buffer.concat([this.rest, piece]) : piece;
        const begun = begunAtEnd(bytes);
        this.rest = bytes.subarray(bytes.length - begun);
        return isUtf8(bytes.subarray(0, bytes.length - begun)) ? undefined : { encoding: "windows-1252", word: wordAround(bytes) };
    }

    /** Where nothing was against it, it is UTF-8. */
    end(): FoundEncoding {
        return this.rest.length > 0 ? { encoding: "windows-1252", word: wordAround(this.rest) } : { encoding: "utf-8" };
    }
}

/** Of a file's beginning, which may end within a character. */
export const encodingOf = (start: Uint8Array): FoundEncoding => new EncodingSearch().add(start) ?? { encoding: "utf-8" };

/** Looks at all bytes of a file unless its first ones tell: the only letter that isn't valid in UTF-8 may be its last. */
export async function findEncoding(file: string): Promise<FoundEncoding> {
    const search = new EncodingSearch();
    for await (const piece of createReadStream(file, { highWaterMark: 1 << 20 }) as AsyncIterable<Buffer>) {
        const found = search.add(piece);
        if (found) {
            return found;
        }
    }
    return search.end();
}
