/*
 * Finds what answers a request by the name of its channel. A registered handler comes first;
 * without one, the area with a matching prefix is loaded and the handlers are looked up again.
 * Only then is the request passed on by prefix, and with no match there either, it fails. Errors
 * can be reduced to a few plain fields for the caller.
 */
import type { Area, Call, Channels, Failure, Handlers } from "./requests.ts";

type Handler = ((...given: unknown[]) => unknown) | { lasting: (call: Call, ...given: unknown[]) => unknown };

/** The handlers of requests in a process, however the requests arrive. */
export interface HandlerTable {
    handle<Names extends Area<Names>>(channels: Channels<Names>, handlers: Handlers<Names>): void;
    /** Answers every channel with this prefix that has no handler of its own: another process does the work. */
    pass(prefix: string, on: (call: Call, channel: string, given: unknown[]) => Promise<unknown>): void;
    /** For an area with nothing to do before its first request: that request loads its code, which then registers the handlers. */
    later(prefix: string, register: () => Promise<void>): void;
    answer(call: Call, channel: string, given: unknown[]): Promise<unknown>;
}

const textOf = (value: unknown): string | undefined => (typeof value === "string" || typeof value === "number" ? String(value) : undefined);

/** The parts of an error that the caller receives. */
export function failureOf(error: unknown): Failure {
    if (typeof error !== "object" || error === null) {
        return { message: String(error) };
    }
    // An error without a kind of its own gets its name as the kind, so a TypeError arrives with
    // the kind "TypeError".
    const { message, name, kind = name, code, category } = error as Record<keyof Failure | "name", unknown>;
    return {
        message: textOf(message) ?? "The back end failed without a reason.",
        kind: textOf(kind),
        code: textOf(code),
        category: textOf(category),
    };
}

/**
 * The prefix registered first wins, not the longest, so overlapping prefixes depend on their
 * order.
 */
const byPrefix = <Value>(values: Map<string, Value>, channel: string): Value | undefined =>
    [...values].find(([prefix]) => channel.startsWith(prefix))?.[1];

export function createHandlerTable(): HandlerTable {
    const handlers = new Map<string, Handler>();
    const passed = new Map<string, Parameters<HandlerTable["pass"]>[1]>();
    const awaited = new Map<string, { register: () => Promise<void>; loading?: Promise<void> }>();

    async function load(channel: string): Promise<void> {
        const area = byPrefix(awaited, channel);
        if (area) {
            // Requests that come during a load wait for the same promise. It stays after a
            // success, so an unknown channel of a loaded area doesn't register the handlers twice,
            // which would throw in `handle`.
            area.loading ??= area.register().catch((error: unknown) => {
                // Forgetting the failed load lets the next request try again; those already
                // waiting still get the error.
                delete area.loading;
                throw error;
            });
            await area.loading;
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
        pass: (prefix, on) => void passed.set(prefix, on),
        later: (prefix, register) => void awaited.set(prefix, { register }),
        async answer(call, channel, given) {
            if (!handlers.has(channel)) {
                await load(channel);
            }
            const handler = handlers.get(channel);
            if (handler) {
                // Only a lasting handler receives the call, so a plain one learns nothing of a
                // cancellation.
                return typeof handler === "function" ? handler(...given) : handler.lasting(call, ...given);
            }
            const passOn = byPrefix(passed, channel);
            if (!passOn) {
                throw new Error(`Nothing in the back end answers "${channel}".`);
            }
            return passOn(call, channel, given);
        },
    };
}
