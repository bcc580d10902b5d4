import { setTimeout as wait } from "node:timers/promises";
import { WebSocket } from "ws";
import {
    CLOSED_BECAUSE,
    type Answer,
    type Area,
    type Ask,
    type Call,
    type Cancel,
    type Channels,
    type Events,
    type Failure,
    type Handlers,
    type Happening,
    type Part,
} from "./requests.ts";
import { decode, encode } from "./wire.ts";

/** The back end's end of the request channels. It speaks with one window at a time: a newly opened one takes over. */
export interface Ipc {
    handle<Names extends Area<Names>>(channels: Channels<Names>, handlers: Handlers<Names>): void;
    /** Calls that tell the window something; without a window they do nothing. */
    events<Names extends Area<Names>>(channels: Channels<Names>): Events<Names>;
}

export interface IpcServer extends Ipc {
    connect(socket: WebSocket): void;
    /** Aborts what lasts, and ends the connection once everything else that the window asked for is done, or `patience` ms later. */
    close(patience: number): Promise<void>;
}

/** Close code of the WebSocket protocol. */
const unreadableMessage = 1007;

type Handler = ((...given: unknown[]) => unknown) | { lasting: (call: Call, ...given: unknown[]) => unknown };

const textOf = (value: unknown): string | undefined => (typeof value === "string" || typeof value === "number" ? String(value) : undefined);

function failureOf(error: unknown): Failure {
    if (typeof error !== "object" || error === null) {
        return { message: String(error) };
    }
    const { message, name, kind = name, code, category } = error as Record<keyof Failure | "name", unknown>;
    return {
        message: textOf(message) ?? "The back end failed without a reason.",
        kind: textOf(kind),
        code: textOf(code),
        category: textOf(category),
    };
}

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

/** Settles when the message has left this process, or can't any more. Throws at once for a value that can't be sent. */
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
    const handlers = new Map<string, Handler>();
    const running = new Set<Promise<void>>();
    const lasting = new Set<AbortController>();
    let window: WebSocket | undefined;

    async function answer(socket: WebSocket, { id, channel, given }: Ask, cancelled: AbortController): Promise<void> {
        try {
            const handler = handlers.get(channel);
            if (!handler) {
                throw new Error(`Nothing in the back end answers "${channel}".`);
            }
            const call: Call = { signal: cancelled.signal, send: (part) => send(socket, { id, part }) };
            const answer = await (typeof handler === "function" ? handler(...given) : handler.lasting(call, ...given));
            void send(socket, { id, answer });
        } catch (error) {
            void send(socket, { id, failure: failureOf(error) });
        }
    }

    return {
        handle(channels, areaHandlers) {
            for (const [name, channel] of Object.entries<string>(channels)) {
                if (handlers.has(channel)) {
                    throw new Error(`The channel "${channel}" has a handler already.`);
                }
                handlers.set(channel, areaHandlers[name as keyof typeof areaHandlers] as Handler);
            }
        },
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
            /** What this window asked for and still waits for, by the id of the request. */
            const calls = new Map<number, AbortController>();
            socket.on("message", (data: Buffer) => {
                const message = readMessage(data);
                if (!message) {
                    socket.close(unreadableMessage);
                } else if ("cancel" in message) {
                    calls.get(message.cancel)?.abort(new Error("This was cancelled."));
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
            lasting.forEach((cancelled) => cancelled.abort(new Error("Pelquin is ending.")));
            while (running.size > 0 && (await Promise.race([Promise.all(running), tooLate])) !== "too late") {
                // What has come meanwhile is waited for, too.
            }
            window?.close(CLOSED_BECAUSE.ended);
        },
    };
}
