import { Readable } from "node:stream";
import type { OnSent } from "./blobTypesPort.ts";

/** In bytes. Smaller pieces cost time, and larger ones would tell less of a slow line. */
const pieceSize = 128 * 1024;

/**
 * Gives bytes to a request piece by piece, and tells how many have been taken. The client itself tells all of them at once, before the
 * first has left.
 */
export function sentBytes(bytes: Uint8Array, onSent: OnSent): Uint8Array | (() => Readable) {
    if (bytes.length <= pieceSize) {
        return bytes;
    }
    return () => {
        let sent = 0;
        return new Readable({
            highWaterMark: pieceSize,
            read() {
                onSent(sent);
                const piece = bytes.subarray(sent, sent + pieceSize);
                sent += piece.length;
                this.push(piece.length > 0 ? piece : null);
            },
        });
    };
}
