import { Readable } from "node:stream";
import type { OnSent } from "./blobTypesPort.ts";

/** In bytes. Smaller pieces take more time, and larger ones would show less progress on a slow line. */
const pieceSize = 128 * 1024;

/**
 * Sends bytes in pieces, and reports how many have been sent. The client itself reports all of them at once, before the first has been
 * sent.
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
