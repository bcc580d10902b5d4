import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";

/** How long the server may take to respond after a cancel (ms), before another session checks what it is doing. */
const patience = 3000;
/** An answer may still be on its way (ms). */
const lastPatience = 1000;

/** The server didn't respond in time. */
export class SilentError extends Error {
    override readonly name = "SilentError";
}

/** Settles like `work`. After a cancel, `work` may take only this long (ms). */
export async function inTime<Answer>(signal: AbortSignal, work: Promise<Answer>, longest: number): Promise<Answer> {
    const over = new AbortController();
    const end = async (): Promise<never> => {
        if (!signal.aborted) {
            await once(signal, "abort", { signal: over.signal });
        }
        await wait(longest, undefined, { signal: over.signal });
        throw new SilentError("The server doesn't respond.");
    };
    try {
        return await Promise.race([work, end()]);
    } finally {
        over.abort();
    }
}

/** Returns the answer of the server. Rejects if there won't be any. */
export type Hear = <Answer>(ask: () => Promise<Answer>) => Promise<Answer>;

/**
 * Without this, an import that was cancelled would wait for a silent server. Undoing many rows takes a while, too, so `isAtWork` finds out
 * whether the server is still busy with it.
 */
export function createHearing(signal: AbortSignal, isAtWork: () => Promise<boolean>): Hear {
    let silence: SilentError | undefined;
    return async (ask) => {
        if (silence) {
            throw silence;
        }
        const answer = ask();
        for (let longest = patience; ;) {
            try {
                return await inTime(signal, answer, longest);
            } catch (error) {
                if (!(error instanceof SilentError)) {
                    throw error;
                }
                if (longest === lastPatience) {
                    silence = error;
                    throw error;
                }
                longest = (await isAtWork()) ? patience : lastPatience;
            }
        }
    };
}
