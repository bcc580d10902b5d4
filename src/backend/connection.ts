import {
    CLOSED_BECAUSE,
    type Answer,
    type Area,
    type Ask,
    type Channels,
    type Client,
    type Events,
    type Happening,
} from "../../desktop/requests.ts";
import { decode, encode } from "../../desktop/wire.ts";

export type Lost = "ended" | "openedElsewhere";

interface Waiting {
    resolve: (answer: unknown) => void;
    reject: (error: Error) => void;
}

/** The window's end of the request channels. */
export interface Connection {
    client<Names extends Area<Names>>(channels: Channels<Names>): Client<Names>;
    /** Returns what stops the listening. */
    listen<Names extends Area<Names>>(channels: Channels<Names>, listeners: Events<Names>): () => void;
    /** Settles when the back end has ended or another window has taken over. */
    lost: Promise<Lost>;
}

export function connect(address: string): Connection {
    const socket = new WebSocket(address);
    socket.binaryType = "arraybuffer";
    const opened = new Promise<void>((resolve) => {
        socket.addEventListener("open", () => resolve());
    });
    const waiting = new Map<number, Waiting>();
    const listeners = new Map<string, Set<(...given: unknown[]) => void>>();
    let lastId = 0;

    function ask(channel: string, given: unknown[]): Promise<unknown> {
        return new Promise((resolve, reject) => {
            if (socket.readyState > WebSocket.OPEN) {
                reject(new Error("Pelquin's back end has ended."));
                return;
            }
            const id = ++lastId;
            const message = encode({ id, channel, given } satisfies Ask);
            waiting.set(id, { resolve, reject });
            if (socket.readyState === WebSocket.OPEN) {
                socket.send(message);
            } else {
                void opened.then(() => socket.send(message));
            }
        });
    }

    socket.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) => {
        const message = decode(new Uint8Array(data)) as Answer | Happening;
        if ("channel" in message) {
            for (const listener of listeners.get(message.channel) ?? []) {
                listener(...message.given);
            }
            return;
        }
        const asker = waiting.get(message.id);
        waiting.delete(message.id);
        if (message.error === undefined) {
            asker?.resolve(message.answer);
        } else {
            asker?.reject(new Error(message.error));
        }
    });

    const lost = new Promise<Lost>((resolve) => {
        socket.addEventListener("close", ({ code }) => {
            for (const { reject } of waiting.values()) {
                reject(new Error("Pelquin's back end has ended."));
            }
            waiting.clear();
            resolve(code === CLOSED_BECAUSE.openedElsewhere ? "openedElsewhere" : "ended");
        });
    });

    return {
        lost,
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
