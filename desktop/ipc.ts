import { WebSocket } from "ws";
import { CLOSED_BECAUSE, type Answer, type Area, type Ask, type Channels, type Events, type Handlers, type Happening } from "./requests.ts";
import { decode, encode } from "./wire.ts";

/** The back end's end of the request channels. It speaks with one window at a time: a newly opened one takes over. */
export interface Ipc {
    handle<Names extends Area<Names>>(channels: Channels<Names>, handlers: Handlers<Names>): void;
    /** Calls that tell the window something; without a window they do nothing. */
    events<Names extends Area<Names>>(channels: Channels<Names>): Events<Names>;
}

export interface IpcServer extends Ipc {
    connect(socket: WebSocket): void;
    /** Ends the connection once everything that the window asked for is done. */
    close(): Promise<void>;
}

/** Close code of the WebSocket protocol. */
const unreadableMessage = 1007;

type Handler = (...given: unknown[]) => unknown;

export function createIpc(): IpcServer {
    const handlers = new Map<string, Handler>();
    const running = new Set<Promise<void>>();
    let window: WebSocket | undefined;

    async function reply({ id, channel, given }: Ask): Promise<Uint8Array> {
        try {
            const handler = handlers.get(channel);
            if (!handler) {
                throw new Error(`Nothing in the back end answers "${channel}".`);
            }
            return encode({ id, answer: await handler(...given) } satisfies Answer);
        } catch (error) {
            return encode({ id, error: error instanceof Error ? error.message : String(error) } satisfies Answer);
        }
    }

    async function answer(socket: WebSocket, message: Buffer): Promise<void> {
        let ask: Ask;
        try {
            ask = decode(message) as Ask;
        } catch {
            socket.close(unreadableMessage);
            return;
        }
        const answered = await reply(ask);
        if (socket.readyState === WebSocket.OPEN) {
            socket.send(answered);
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
                (...given: unknown[]) => {
                    if (window?.readyState === WebSocket.OPEN) {
                        window.send(encode({ channel, given } satisfies Happening));
                    }
                },
            ]);
            return Object.fromEntries(senders) as Events<Names>;
        },
        connect(socket) {
            window?.close(CLOSED_BECAUSE.openedElsewhere);
            window = socket;
            socket.on("message", (message: Buffer) => {
                const done = answer(socket, message).finally(() => running.delete(done));
                running.add(done);
            });
            socket.on("error", () => socket.terminate());
            socket.on("close", () => {
                if (window === socket) {
                    window = undefined;
                }
            });
        },
        async close() {
            while (running.size > 0) {
                await Promise.all(running);
            }
            window?.close(CLOSED_BECAUSE.ended);
        },
    };
}
