/*
 * Takes exactly one answer from a stream and leaves the stream usable for what follows. Bytes are
 * collected until the caller's `length` knows the total and that many have arrived. Success, an
 * error, a hang-up and the timeout all end through the same step, which removes the timer and
 * listeners first. The stream isn't destroyed on failure; that is up to the caller.
 */
import type { Duplex } from "node:stream";

const answerTimeout = 15_000;
/** In bytes. All expected answers are short. */
const longestAnswer = 16_384;

/** Reads an answer. `length` returns its total length, once enough of it has arrived. Further bytes stay in the socket. */
export function readAnswer(socket: Duplex, length: (sofar: Buffer) => number | undefined): Promise<Buffer> {
    return new Promise((resolve, reject) => {
        let sofar = Buffer.alloc(0);
        const settle = (act: () => void): void => {
            clearTimeout(timer);
            socket.off("readable", read).off("error", fail).off("end", hungUp);
            act();
        };
        const fail = (error: Error): void => settle(() => reject(error));
        const hungUp = (): void => fail(new Error("it closed the connection"));
        const timer = setTimeout(() => fail(new Error(`it did not answer within ${answerTimeout / 1000} s`)), answerTimeout);
        const read = (): void => {
            for (let bytes = socket.read() as Buffer | null; bytes; bytes = socket.read() as Buffer | null) {
                sofar = Buffer.concat([sofar, bytes]);
                const end = length(sofar);
                // The total can be known early, for example 22 when only 10 bytes are here; then
                // reading goes on.
                if (end !== undefined && end <= sofar.length) {
                    settle(() => {
                        if (end < sofar.length) {
                            // The listeners are already gone, so the returned bytes wait for the
                            // next reader.
                            socket.unshift(sofar.subarray(end));
                        }
                        resolve(sofar.subarray(0, end));
                    });
                    return;
                }
                if (sofar.length > longestAnswer) {
                    fail(new Error("its answer is invalid"));
                    return;
                }
            }
        };
        socket.on("readable", read).on("error", fail).on("end", hungUp);
        // Bytes may already be waiting, such as those that an earlier call put back.
        read();
    });
}
