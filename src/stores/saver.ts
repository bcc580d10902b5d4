const retryAfterMs = 3000;
/** Keeps a large text from being sent whole at every key press. */
const charactersPerMs = 10_000;

const pause = (ms: number): Promise<void> =>
    new Promise((resolve) => {
        setTimeout(resolve, ms);
    });

/** Sends each value out of the window as soon as it changes, and again until it is saved. */
export interface Saver<Value> {
    /** `read` gives the value when it is sent. */
    changed(key: string, read: () => Value): void;
    /** Settles when nothing of this key is left to save. */
    saved(key: string): Promise<void>;
    /** Sends at once what still waits for its turn. */
    flush(): void;
    /** The newest values that are not known to be saved. */
    unsaved(): [key: string, value: Value][];
}

/** `onProblem` gets the message of a write that failed, and nothing once one has succeeded. */
export function createSaver<Value>(
    write: (key: string, value: Value) => Promise<void>,
    onProblem: (message?: string) => void,
): Saver<Value> {
    /** Changes that are not sent yet. */
    const changes = new Map<string, () => Value>();
    /** The newest value sent, until it is saved. */
    const sent = new Map<string, Value>();
    const resting = new Set<string>();
    const lastSent = new Map<string, Promise<void>>();

    async function save(key: string, value: Value): Promise<void> {
        try {
            await write(key, value);
            onProblem();
        } catch (error) {
            onProblem((error as Error).message);
            await pause(retryAfterMs);
            return sent.get(key) === value ? save(key, value) : undefined;
        }
        if (sent.get(key) === value) {
            sent.delete(key);
        }
    }

    function send(key: string): void {
        const read = changes.get(key);
        if (read && !resting.has(key)) {
            changes.delete(key);
            const value = read();
            sent.set(key, value);
            lastSent.set(key, save(key, value));
            const rest = typeof value === "string" ? Math.floor(value.length / charactersPerMs) : 0;
            if (rest > 0) {
                resting.add(key);
                setTimeout(() => {
                    resting.delete(key);
                    send(key);
                }, rest);
            }
        }
    }

    function flush(): void {
        resting.clear();
        [...changes.keys()].forEach(send);
    }

    return {
        flush,
        changed(key, read) {
            changes.set(key, read);
            send(key);
        },
        async saved(key) {
            while (changes.has(key) || sent.has(key)) {
                flush();
                await lastSent.get(key);
            }
        },
        unsaved: () => [...new Map([...sent, ...[...changes].map(([key, read]): [string, Value] => [key, read()])])],
    };
}
