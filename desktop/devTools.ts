/*
 * Sends numbered commands to a browser and matches each reply to its caller by id. A call is
 * stored in a map of waiting promises, and the reader of the output settles it when a message with
 * that id arrives. Messages without an id are events and go to the callback. Once a pipe fails or
 * the output closes, waiting and later calls are rejected.
 */
import type { Readable, Writable } from "node:stream";

type Params = Record<string, unknown>;

interface Message {
    id?: number;
    method?: string;
    params?: Params;
    sessionId?: string;
    result?: Params;
    error?: { message: string };
}

/** A browser's DevTools protocol over the two pipes of `--remote-debugging-pipe`: only the process that started the browser can use it. */
export interface DevTools {
    call(method: string, params?: Params, sessionId?: string): Promise<Params>;
}

const endOfMessage = "\0";

export function connectDevTools(
    input: Writable,
    output: Readable,
    onEvent: (method: string, params: Params, sessionId?: string) => void,
): DevTools {
    const waiting = new Map<number, { resolve: (result: Params) => void; reject: (error: Error) => void }>();
    let lastId = 0;
    let rest = "";
    let ended = false;

    const take = ({ id, method, params = {}, sessionId, result = {}, error }: Message): void => {
        if (id === undefined) {
            onEvent(method!, params, sessionId);
            return;
        }
        const call = waiting.get(id);
        waiting.delete(id);
        if (error) {
            call?.reject(new Error(error.message));
        } else {
            call?.resolve(result);
        }
    };
    // Decoding in the stream keeps a character whole when its bytes arrive in two chunks.
    output.setEncoding("utf8");
    output.on("data", (chunk: string) => {
        const messages = (rest + chunk).split(endOfMessage);
        // The last piece has no end mark yet, so it waits for the next chunk: "A\0B" handles A and
        // keeps B, while "A\0" keeps an empty string.
        rest = messages.pop()!;
        for (const message of messages) {
            take(JSON.parse(message) as Message);
        }
    });
    const end = (): void => {
        ended = true;
        for (const { reject } of waiting.values()) {
            reject(new Error("The browser has ended."));
        }
        waiting.clear();
    };
    output.on("close", end);
    input.on("error", end);
    output.on("error", end);

    return {
        call: (method, params = {}, sessionId) =>
            new Promise((resolve, reject) => {
                if (ended) {
                    reject(new Error("The browser has ended."));
                    return;
                }
                lastId++;
                waiting.set(lastId, { resolve, reject });
                // JSON leaves out an undefined sessionId, so such a call names no session.
                input.write(JSON.stringify({ id: lastId, method, params, sessionId }) + endOfMessage);
            }),
    };
}
