/**
 * Aborts with the signal, or after some time (ms). Node drops a time limit that only `AbortSignal.any` refers to when it collects garbage,
 * so this one has a listener of its own.
 */
export function withTimeLimit(signal: AbortSignal, time: number): AbortSignal {
    const limit = AbortSignal.timeout(time);
    limit.addEventListener("abort", () => {}, { once: true });
    return AbortSignal.any([signal, limit]);
}
