/** Runs works of the same key one after the other, in the order in which they came. */
export interface Turns {
    /** Settles as the work does. One that fails doesn't keep the next from its turn. */
    take<Result>(key: string, work: () => Promise<Result>): Promise<Result>;
    /** Settles when all works given until now are done. */
    allTaken(): Promise<unknown>;
}

export function createTurns(): Turns {
    const last = new Map<string, Promise<unknown>>();
    return {
        take(key, work) {
            const result = (last.get(key) ?? Promise.resolve()).then(work);
            const done = result.then(
                () => undefined,
                () => undefined,
            );
            last.set(key, done);
            void done.then(() => last.get(key) === done && last.delete(key));
            return result;
        },
        allTaken: () => Promise.all(last.values()),
    };
}
