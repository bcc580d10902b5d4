import type { Duplex } from "node:stream";
import { connectErrorIn } from "../network/connectError.ts";
import { formatSshTunnelError, isSshTunnelError } from "../sshTunnelErrors.ts";

/**
 * Returns why a session was lost, as a sentence. The connection's own error is better than the driver's, which only knows that its socket
 * was closed.
 */
export function whyLost(stream: Duplex, error?: Error): string {
    const known = connectErrorIn(stream.errored) ?? connectErrorIn(error);
    if (known) {
        return isSshTunnelError(known) ? formatSshTunnelError(known) : known.message;
    }
    return error ? `The connection to the server was lost: ${error.message.replace(/\.?$/, ".")}` : "The server ended the connection.";
}

/** Tracks whether a session's server can still be reached, and rejects all waiting calls when it can't. */
export class Lifeline {
    readonly #onLost: (why: string) => void;
    readonly #waiting = new Set<(error: Error) => void>();
    #lost?: Error;
    #closed = false;

    constructor(onLost: (why: string) => void) {
        this.#onLost = onLost;
    }

    /** Ignores anything that drivers report after `close`, or a second time. */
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

    /** Call this when the session is closed on purpose. */
    close(): void {
        this.#closed = true;
    }

    /** Settles like `work`, or rejects as soon as the session is lost: drivers don't always end their pending calls. */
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
