/** A number of places that works share: who finds none waits for one, in the order of coming. */
export interface Slots {
    within<Result>(work: () => Promise<Result>): Promise<Result>;
}

export function createSlots(count: number): Slots {
    let free = count;
    const waiting: (() => void)[] = [];
    return {
        async within(work) {
            if (free === 0) {
                await new Promise<void>((resolve) => {
                    waiting.push(resolve);
                });
            } else {
                free--;
            }
            try {
                return await work();
            } finally {
                const next = waiting.shift();
                if (next) {
                    next();
                } else {
                    free++;
                }
            }
        },
    };
}
