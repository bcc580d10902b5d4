import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { StringDecoder } from "node:string_decoder";

/** How many bytes are read at once, and how many are decoded at once. Larger strings outlive the garbage collector's quick first pass. */
const readSize = 1 << 20;
const pieceSize = 1 << 16;

export interface TextPiece {
    text: string;
    /** The share of the file read so far (0 to 1). */
    share: number;
}

interface Decoder {
    decode(piece: Uint8Array): string;
    end(): string;
}

/** UTF-8 has its own decoder, which is several times as fast. */
function createDecoder(encoding: string): Decoder {
    if (encoding === "utf-8") {
        const decoder = new StringDecoder("utf8");
        return { decode: (piece) => decoder.write(piece as Buffer), end: () => decoder.end() };
    }
    const decoder = new TextDecoder(encoding, { ignoreBOM: true });
    return { decode: (piece) => decoder.decode(piece, { stream: true }), end: () => decoder.decode() };
}

const withoutMark = (text: string): string => (text.charCodeAt(0) === 0xfeff ? text.slice(1) : text);

export function textOf(bytes: Uint8Array, encoding: string): string {
    const decoder = createDecoder(encoding);
    return withoutMark(decoder.decode(bytes));
}

const lineFeed = 10;

/**
 * Yields the text of a file in pieces. Bytes that aren't valid in the encoding become U+FFFD. Pieces end at the end of a line where
 * possible, since readers are several times slower with concatenated strings.
 */
export async function* textPieces(file: string, encoding: string): AsyncGenerator<TextPiece> {
    const decoder = createDecoder(encoding);
    const { size } = await stat(file);
    let read = 0;
    let isFirst = true;
    let rest: Buffer = Buffer.alloc(0);
    const pieceOf = (bytes: Buffer): TextPiece => {
        read += bytes.length;
        const text = decoder.decode(bytes);
        const piece = { text: isFirst ? withoutMark(text) : text, share: Math.min(1, read / size) };
        isFirst &&= text === "";
        return piece;
    };
    for await (const bytes of createReadStream(file, { highWaterMark: readSize }) as AsyncIterable<Buffer>) {
        let at = 0;
        if (rest.length > 0) {
            at = bytes.indexOf(lineFeed) + 1 || Math.min(pieceSize, bytes.length);
            yield pieceOf(Buffer.concat([rest, bytes.subarray(0, at)]));
        }
        while (bytes.length - at > pieceSize) {
            const end = bytes.lastIndexOf(lineFeed, at + pieceSize - 1) + 1;
            const to = end > at ? end : at + pieceSize;
            yield pieceOf(bytes.subarray(at, to));
            at = to;
        }
        rest = bytes.subarray(at);
    }
    yield pieceOf(rest);
    yield { text: decoder.end(), share: 1 };
}
