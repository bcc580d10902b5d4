/** Limits how many operations run at once. If no slot is free, the others wait in order. */
export interface Slots {
    /**
     * The work may write into the buffer from `room` until it settles. The next work gets the same buffer, since allocating one for each
     * part would take much of the time and leave a lot of garbage.
     */
    within<Result>(work: (room: (length: number) => Buffer) => Promise<Result>): Promise<Result>;
}

/** In bytes. Smaller files need so little memory that they don't wait for a slot. */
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
                // After a failure, something may still be writing into the buffer, so it isn't reused.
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
