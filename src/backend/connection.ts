/*
 * Carries requests, their answers and events between the window and the back end over one
 * WebSocket. A call through a client becomes a question with an id, and an incoming message goes
 * either to the listeners of its channel or to the question it answers. Messages sent before the
 * socket is open wait in a queue, so clients and listeners can be created before `open` is called.
 * When the socket closes, the open questions fail and `lost` resolves.
 */
import {
    CLOSED_BECAUSE,
    type Answer,
    type Area,
    type Ask,
    type Cancel,
    type Channels,
    type Client,
    type Events,
    type Happening,
    type Part,
    type Pending,
} from "../../desktop/requests.ts";
import { OpenQuestions } from "../../desktop/openQuestions.ts";
import { decode, encode } from "../../desktop/wire.ts";

export type Lost = "ended" | "openedElsewhere";

/** The window's side of the request channels. */
export interface Connection {
    /** Connects to the back end. Earlier requests wait for this. */
    open(address: string): void;
    client<Names extends Area<Names>>(channels: Channels<Names>): Client<Names>;
    /** Returns a function that removes the listeners. */
    listen<Names extends Area<Names>>(channels: Channels<Names>, listeners: Events<Names>): () => void;
    /** Settles when the back end has ended or another window has taken over. */
    lost: Promise<Lost>;
}

const ended = (): Error => new Error("Pelquin's back end has ended.");

export function createConnection(): Connection {
    const questions = new OpenQuestions();
    const listeners = new Map<string, Set<(...given: unknown[]) => void>>();
    /** Messages sent before the socket was open. */
    let early: Uint8Array<ArrayBuffer>[] = [];
    let socket: WebSocket | undefined;
    // The promise constructor below runs its function at once, so this is assigned before anything
    // can call it.
    let lose!: (why: Lost) => void;
    const lost = new Promise<Lost>((resolve) => {
        lose = resolve;
    });

    function send(message: Ask | Cancel): void {
        const encoded = encode(message);
        // This is also false while there is no socket yet or it is still connecting. Calling the
        // socket's own send while it connects would throw.
        if (socket?.readyState === WebSocket.OPEN) {
            socket.send(encoded);
        } else {
            early.push(encoded);
        }
    }

    function ask(channel: string, given: unknown[]): Pending<unknown, unknown> {
        let listener: ((part: unknown) => void) | undefined;
        // A part that arrives while no listener is set is dropped, so callers should attach
        // `onPart` in the same step as the call.
        const { id, answer } = questions.add((part) => listener?.(part));
        // The states above OPEN are CLOSING (2) and CLOSED (3). A request made then would wait in
        // `early` for an "open" event that this socket no longer fires, so it fails right away.
        if (socket && socket.readyState > WebSocket.OPEN) {
            questions.fail(ended());
        } else {
            send({ id, channel, given });
        }
        // The methods are added to the promise itself. It can be awaited like any other, and
        // `onPart` returns it so that `.catch` can follow.
        return Object.assign(answer, {
            onPart(this: Pending<unknown, unknown>, onPart: (part: unknown) => void) {
                listener = onPart;
                return this;
            },
            cancel() {
                // Cancelling doesn't settle the promise here. That is left to the back end's
                // answer or to the end of the connection.
                if (questions.has(id)) {
                    send({ cancel: id });
                }
            },
        });
    }

    function receive(message: Answer | Part | Happening): void {
        // Only events carry a channel on their way in; answers and parts are matched to their
        // question instead.
        if ("channel" in message) {
            listeners.get(message.channel)?.forEach((listener) => listener(...message.given));
        } else {
            questions.take(message);
        }
    }

    return {
        lost,
        open(address) {
            const opening = new WebSocket(address);
            socket = opening;
            // By default, a browser delivers binary messages as a Blob, which the Uint8Array below
            // can't read.
            opening.binaryType = "arraybuffer";
            opening.addEventListener("open", () => {
                // The queue is sent in its original order and within one event, so no later
                // message can overtake it.
                early.forEach((message) => opening.send(message));
                early = [];
            });
            opening.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
                receive(decode(new Uint8Array(data)) as Answer | Part | Happening);
            });
            opening.addEventListener("close", ({ code }) => {
                // A connection attempt that fails also ends in "close", so requests still waiting
                // in `early` are rejected as well.
                questions.fail(ended());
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
                // The listeners of a channel share one Set. It stays in the map when it becomes
                // empty, so removers and later listeners keep working on the same one.
                const ofChannel = listeners.get(channel) ?? new Set();
                listeners.set(channel, ofChannel.add(listener));
                return () => ofChannel.delete(listener);
            });
            return () => added.forEach((stop) => stop());
        },
    };
}
