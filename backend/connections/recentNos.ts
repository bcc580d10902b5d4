/** In milliseconds. What a page shows comes by several requests, and the later ones are part of the same attempt. */
const sameAttempt = 1500;

/** Whom the user has just refused a secret: who asks for the same isn't worth another question. */
export function createRecentNos(): { note: (id: string) => void; has: (id: string) => boolean } {
    const times = new Map<string, number>();
    return {
        note: (id) => void times.set(id, Date.now()),
        has: (id) => Date.now() - (times.get(id) ?? -Infinity) < sameAttempt,
    };
}
