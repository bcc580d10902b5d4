import { Duplex, type Readable, type Writable } from "node:stream";

/**
 * A stream that drivers take for a socket that is connected already: one that came through a tunnel, say. Destroying it
 * with an error gives that error to the driver, so that it can say why the server is gone. Whoever makes it ends it:
 * by `push(null)` when the server itself has closed the connection, otherwise by `destroy`.
 */
export class SocketStream extends Duplex {
    readonly #to: Writable;
    readonly #from: Readable;
    readonly #release: () => void;

    constructor(from: Readable, to: Writable, release: () => void) {
        super({ allowHalfOpen: false });
        // Until a driver listens, nobody does: the error waits in `errored`.
        this.on("error", () => {});
        this.#from = from;
        this.#to = to;
        this.#release = release;
        from.on("data", (bytes) => {
            if (!this.push(bytes)) {
                from.pause();
            }
        });
        from.pause();
        to.on("error", () => {});
    }

    override _read(): void {
        this.#from.resume();
    }

    override _write(bytes: Buffer, encoding: BufferEncoding, written: (error?: Error | null) => void): void {
        // A failed write is not told: whoever made this stream learns of the end, too, and knows why.
        this.#to.write(bytes, encoding, (error) => {
            if (!error) {
                written();
            }
        });
    }

    override _final(finished: () => void): void {
        this.#to.end();
        finished();
    }

    override _destroy(error: Error | null, destroyed: (error: Error | null) => void): void {
        this.#release();
        destroyed(error);
    }

    /** Drivers connect what they are given; this tells them that it is done. */
    connect(): this {
        setImmediate(() => this.emit("connect"));
        return this;
    }

    // What a real socket does to its connection the tunnel's own connection does already.
    setNoDelay(): this {
        return this;
    }
    setKeepAlive(): this {
        return this;
    }
    setTimeout(): this {
        return this;
    }
    ref(): this {
        return this;
    }
    unref(): this {
        return this;
    }
}
