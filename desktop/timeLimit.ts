/**
 * Aborts with the signal, or after some time (ms). Node forgets a time limit that nobody but `AbortSignal.any` knows of as soon as
 * it clears its memory, so this one has a listener of its own.
 */
export function withTimeLimit(signal: AbortSignal, time: number): AbortSignal {
    const limit = AbortSignal.timeout(time);
    limit.addEventListener("abort", () => {}, { once: true });
    return AbortSignal.any([signal, limit]);
}
