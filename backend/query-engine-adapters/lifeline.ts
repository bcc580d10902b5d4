import type { Duplex } from "node:stream";
import { connectErrorIn } from "../network/connectError.ts";
import { formatSshTunnelError, isSshTunnelError } from "../sshTunnelErrors.ts";

/** In a sentence. The way to the server knows better than the driver, which only sees that its socket is gone. */
export function whyLost(stream: Duplex, error?: Error): string {
    const known = connectErrorIn(stream.errored) ?? connectErrorIn(error);
    if (known) {
        return isSshTunnelError(known) ? formatSshTunnelError(known) : known.message;
    }
    return error ? `The connection to the server broke: ${error.message}.` : "The server ended the connection.";
}

/** Knows whether a session's server can still be reached, and frees whoever waits for it when it can't. */
export class Lifeline {
    readonly #onLost: (why: string) => void;
    readonly #waiting = new Set<(error: Error) => void>();
    #lost?: Error;
    #closed = false;

    constructor(onLost: (why: string) => void) {
        this.#onLost = onLost;
    }

    /** What drivers tell after `close`, or a second time, is no news. */
    lose(why: string): void {
        if (this.#lost) {
            return;
        }
        this.#lost = new Error(why);
        for (const reject of this.#waiting) {
            reject(this.#lost);
        }
        if (!this.#closed) {
            this.#onLost(why);
        }
    }

    get isLost(): boolean {
        return this.#lost !== undefined;
    }

    /** From here on the end of the session is meant. */
    close(): void {
        this.#closed = true;
    }

    /** Settles like `work`, or rejects as soon as the session is lost: drivers forget to tell who waits. */
    whileAlive<T>(work: Promise<T>): Promise<T> {
        return new Promise<T>((resolve, reject) => {
            if (this.#lost) {
                reject(this.#lost);
            }
            this.#waiting.add(reject);
            const forget = () => this.#waiting.delete(reject);
            work.then(resolve, reject).finally(forget);
        });
    }
}
