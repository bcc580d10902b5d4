import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { StringDecoder } from "node:string_decoder";

/** How many bytes are read at once, and how many become a text: larger ones outlive the quick collection of the young. */
const readSize = 1 << 20;
const pieceSize = 1 << 16;

export interface TextPiece {
    text: string;
    /** Which share of the file (0 to 1) has been read. */
    share: number;
}

interface Decoder {
    decode(piece: Uint8Array): string;
    end(): string;
}

/** UTF-8 has one of its own, because it is several times as quick. */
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

/** A file's text in pieces. What isn't valid in its encoding comes as U+FFFD. */
export async function* textPieces(file: string, encoding: string): AsyncGenerator<TextPiece> {
    const decoder = createDecoder(encoding);
    const { size } = await stat(file);
    let read = 0;
    let isFirst = true;
    for await (const bytes of createReadStream(file, { highWaterMark: readSize }) as AsyncIterable<Buffer>) {
        for (let at = 0; at < bytes.length; at += pieceSize) {
            const piece = bytes.subarray(at, at + pieceSize);
            read += piece.length;
            const text = decoder.decode(piece);
            yield { text: isFirst ? withoutMark(text) : text, share: Math.min(1, read / size) };
            isFirst &&= text === "";
        }
    }
    yield { text: decoder.end(), share: 1 };
}
