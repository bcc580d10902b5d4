/** Runs tasks with the same key one after the other, in the order in which they arrive. */
export interface Turns {
    /** Settles as the task does. If one fails, the next still runs. */
    take<Result>(key: string, work: () => Promise<Result>): Promise<Result>;
    /** Settles when all tasks given so far are done. */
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
