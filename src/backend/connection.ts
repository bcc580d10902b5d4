import {
    CLOSED_BECAUSE,
    type Answer,
    type Area,
    type Ask,
    type Cancel,
    type Channels,
    type Client,
    type Events,
    type Failure,
    type Happening,
    type Part,
    type Pending,
} from "../../desktop/requests.ts";
import { decode, encode } from "../../desktop/wire.ts";

export type Lost = "ended" | "openedElsewhere";

interface Waiting {
    resolve: (answer: unknown) => void;
    reject: (error: Error) => void;
    onPart?: (part: unknown) => void;
}

/** An error of the back end, with what it was there. */
export class BackendError extends Error {
    public readonly kind: string | undefined;
    public readonly code: string | undefined;
    public readonly category: string | undefined;

    public constructor({ message, kind, code, category }: Failure) {
        super(message);
        this.name = "BackendError";
        this.kind = kind;
        this.code = code;
        this.category = category;
    }
}

/** The window's end of the request channels. */
export interface Connection {
    /** Finds the back end. What was asked before this waits for it. */
    open(address: string): void;
    client<Names extends Area<Names>>(channels: Channels<Names>): Client<Names>;
    /** Returns what stops the listening. */
    listen<Names extends Area<Names>>(channels: Channels<Names>, listeners: Events<Names>): () => void;
    /** Settles when the back end has ended or another window has taken over. */
    lost: Promise<Lost>;
}

const ended = (): Error => new Error("Pelquin's back end has ended.");

export function createConnection(): Connection {
    const waiting = new Map<number, Waiting>();
    const listeners = new Map<string, Set<(...given: unknown[]) => void>>();
    /** What was sent before the socket stood. */
    let early: Uint8Array<ArrayBuffer>[] = [];
    let socket: WebSocket | undefined;
    let lastId = 0;
    let lose!: (why: Lost) => void;
    const lost = new Promise<Lost>((resolve) => {
        lose = resolve;
    });

    function send(message: Ask | Cancel): void {
        const encoded = encode(message);
        if (socket?.readyState === WebSocket.OPEN) {
            socket.send(encoded);
        } else {
            early.push(encoded);
        }
    }

    function ask(channel: string, given: unknown[]): Pending<unknown, unknown> {
        const id = ++lastId;
        const answer = new Promise((resolve, reject) => {
            if (socket && socket.readyState > WebSocket.OPEN) {
                reject(ended());
            } else {
                waiting.set(id, { resolve, reject });
                send({ id, channel, given });
            }
        });
        return Object.assign(answer, {
            onPart(this: Pending<unknown, unknown>, onPart: (part: unknown) => void) {
                const asker = waiting.get(id);
                if (asker) {
                    asker.onPart = onPart;
                }
                return this;
            },
            cancel() {
                if (waiting.has(id)) {
                    send({ cancel: id });
                }
            },
        });
    }

    function receive(message: Answer | Part | Happening): void {
        if ("channel" in message) {
            listeners.get(message.channel)?.forEach((listener) => listener(...message.given));
            return;
        }
        const asker = waiting.get(message.id);
        if ("part" in message) {
            asker?.onPart?.(message.part);
            return;
        }
        waiting.delete(message.id);
        if (message.failure) {
            asker?.reject(new BackendError(message.failure));
        } else {
            asker?.resolve(message.answer);
        }
    }

    return {
        lost,
        open(address) {
            const opening = new WebSocket(address);
            socket = opening;
            opening.binaryType = "arraybuffer";
            opening.addEventListener("open", () => {
                early.forEach((message) => opening.send(message));
                early = [];
            });
            opening.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
                receive(decode(new Uint8Array(data)) as Answer | Part | Happening);
            });
            opening.addEventListener("close", ({ code }) => {
                waiting.forEach(({ reject }) => reject(ended()));
                waiting.clear();
                lose(code === CLOSED_BECAUSE.openedElsewhere ? "openedElsewhere" : "ended");
            });
        },
        client<Names extends Area<Names>>(channels: Channels<Names>) {
            const calls = Object.entries<string>(channels).map(([name, channel]): [string, unknown] => [
                name,
                (...given: unknown[]) => ask(channel, given),
            ]);
            return Object.fromEntries(calls) as Client<Names>;
        },
        listen(channels, areaListeners) {
            const added = Object.entries<string>(channels).map(([name, channel]) => {
                const listener = areaListeners[name as keyof typeof areaListeners] as (...given: unknown[]) => void;
                const ofChannel = listeners.get(channel) ?? new Set();
                listeners.set(channel, ofChannel.add(listener));
                return () => ofChannel.delete(listener);
            });
            return () => added.forEach((stop) => stop());
        },
    };
}
