/** A number of places that works share: who finds none waits for one, in the order of coming. */
export interface Slots {
    /**
     * The work may fill `room` until it settles. The next one gets the same bytes: new ones for each part would cost much of the
     * time, and be left lying about.
     */
    within<Result>(work: (room: (length: number) => Buffer) => Promise<Result>): Promise<Result>;
}

/** In bytes. They need so little memory that none has to wait for a place. */
export const tinyFile = 256 * 1024;

export function createSlots(count: number): Slots {
    let free = count;
    const waiting: (() => void)[] = [];
    let rooms: Buffer[] = [];
    return {
        async within(work) {
            if (free === 0) {
                await new Promise<void>((resolve) => {
                    waiting.push(resolve);
                });
            } else {
                free--;
            }
            let room = rooms.pop();
            try {
                const result = await work((length) => {
                    if (!room || room.length < length) {
                        room = Buffer.allocUnsafeSlow(length);
                    }
                    return room.subarray(0, length);
                });
                // After a failure somebody may still be at it.
                if (room) {
                    rooms.push(room);
                }
                return result;
            } finally {
                const next = waiting.shift();
                if (next) {
                    next();
                } else if (++free === count) {
                    rooms = [];
                }
            }
        },
    };
}
