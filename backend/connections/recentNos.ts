/** In milliseconds. A page loads its data with several requests, and the later ones belong to the same attempt. */
const sameAttempt = 1500;

/** Connections for which the user has just declined to give a secret. Further requests of the same attempt shouldn't ask again. */
export function createRecentNos(): { note: (id: string) => void; has: (id: string) => boolean } {
    const times = new Map<string, number>();
    return {
        note: (id) => void times.set(id, Date.now()),
        has: (id) => Date.now() - (times.get(id) ?? -Infinity) < sameAttempt,
    };
}
