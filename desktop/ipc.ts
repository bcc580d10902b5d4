import { setTimeout as wait } from "node:timers/promises";
import { WebSocket } from "ws";
import { Cancelled } from "./cancelled.ts";
import { createHandlerTable, failureOf, type HandlerTable } from "./handlers.ts";
import {
    CLOSED_BECAUSE,
    type Answer,
    type Area,
    type Ask,
    type Cancel,
    type Channels,
    type Events,
    type Happening,
    type Part,
} from "./requests.ts";
import { decode, encode } from "./wire.ts";

/** The back end's end of the request channels. It serves one window at a time: a newly opened one takes over. */
export interface Ipc extends Pick<HandlerTable, "handle" | "pass" | "later" | "answer"> {
    /** Calls that send the window an event; without a window they do nothing. */
    events<Names extends Area<Names>>(channels: Channels<Names>): Events<Names>;
}

export interface IpcServer extends Ipc {
    connect(socket: WebSocket): void;
    /** Aborts lasting requests, and ends the connection once all other requests of the window are done, or after `patience` ms. */
    close(patience: number): Promise<void>;
}

/** Close code of the WebSocket protocol. */
const unreadableMessage = 1007;

function readMessage(message: Buffer): Ask | Cancel | undefined {
    try {
        const read = decode(message) as Partial<Ask & Cancel> | null;
        const isReadable =
            typeof read?.cancel === "number"
            || (typeof read?.id === "number" && typeof read.channel === "string" && Array.isArray(read.given));
        return isReadable ? (read as Ask | Cancel) : undefined;
    } catch {
        return undefined;
    }
}

/** Settles when the message has left this process, or no longer can. Throws at once for a value that can't be sent. */
function send(socket: WebSocket, message: Answer | Part | Happening): Promise<void> {
    if (socket.readyState !== WebSocket.OPEN) {
        return Promise.resolve();
    }
    const encoded = encode(message);
    return new Promise((resolve) => {
        socket.send(encoded, () => resolve());
    });
}

export function createIpc(): IpcServer {
    const handlers = createHandlerTable();
    const running = new Set<Promise<void>>();
    const lasting = new Set<AbortController>();
    let window: WebSocket | undefined;

    async function answer(socket: WebSocket, { id, channel, given }: Ask, cancelled: AbortController): Promise<void> {
        try {
            const answer = await handlers.answer({ signal: cancelled.signal, send: (part) => send(socket, { id, part }) }, channel, given);
            void send(socket, { id, answer });
        } catch (error) {
            void send(socket, { id, failure: failureOf(error) });
        }
    }

    return {
        handle: handlers.handle,
        pass: handlers.pass,
        later: handlers.later,
        answer: handlers.answer,
        events<Names extends Area<Names>>(channels: Channels<Names>) {
            const senders = Object.entries<string>(channels).map(([name, channel]) => [
                name,
                (...given: unknown[]) => void (window && send(window, { channel, given })),
            ]);
            return Object.fromEntries(senders) as Events<Names>;
        },
        connect(socket) {
            window?.close(CLOSED_BECAUSE.openedElsewhere);
            window = socket;
            /** This window's open requests, by their ids. */
            const calls = new Map<number, AbortController>();
            socket.on("message", (data: Buffer) => {
                const message = readMessage(data);
                if (!message) {
                    socket.close(unreadableMessage);
                } else if ("cancel" in message) {
                    calls.get(message.cancel)?.abort(new Cancelled());
                } else {
                    const cancelled = new AbortController();
                    calls.set(message.id, cancelled);
                    lasting.add(cancelled);
                    const done = answer(socket, message, cancelled).finally(() => {
                        running.delete(done);
                        calls.delete(message.id);
                        lasting.delete(cancelled);
                    });
                    running.add(done);
                }
            });
            socket.on("error", () => socket.terminate());
            socket.on("close", () => {
                calls.forEach((cancelled) => cancelled.abort(new Error("The window that asked for this has gone.")));
                if (window === socket) {
                    window = undefined;
                }
            });
        },
        async close(patience) {
            const tooLate = wait(patience, "too late", { ref: false });
            lasting.forEach((cancelled) => cancelled.abort(new Error("Pelquin is closing.")));
            while (running.size > 0 && (await Promise.race([Promise.all(running), tooLate])) !== "too late") {
                // Also waits for requests that have arrived in the meantime.
            }
            window?.close(CLOSED_BECAUSE.ended);
        },
    };
}
