import { Duplex, type Readable, type Writable } from "node:stream";

/**
 * A stream that drivers treat as a connected socket, for example one through a tunnel. Destroying it with an error passes the error on to
 * the driver, which can then report why the connection was lost. The code that creates the stream has to end it: with `push(null)` if the
 * server closed the connection, otherwise with `destroy`.
 */
export class SocketStream extends Duplex {
    readonly #to: Writable;
    readonly #from: Readable;
    readonly #release: () => void;

    constructor(from: Readable, to: Writable, release: () => void) {
        super({ allowHalfOpen: false });
        // Ignores errors until a driver listens for them; they stay in `errored`.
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
        // A failed write isn't reported here: the code that created the stream notices the end too, and knows the reason.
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

    /** Drivers call this on any socket; it tells them that the connection is already open. */
    connect(): this {
        setImmediate(() => this.emit("connect"));
        return this;
    }

    // The tunnel's own connection has these settings already.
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
