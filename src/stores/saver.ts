const retryAfterMs = 3000;
/** How long a write may take before the user is told. */
const patienceMs = 2000;

const pause = (ms: number): Promise<void> =>
    new Promise((resolve) => {
        setTimeout(resolve, ms);
    });

/** Saves each value as soon as it changes, and retries until that has worked. */
export interface Saver<Value> {
    changed(key: string, value: Value): void;
    /** Resolves when nothing is left to save for this key. */
    saved(key: string): Promise<void>;
    /** Returns the newest value that isn't known to be saved. */
    newest(key: string): Value | undefined;
    /** Stops saving a value that has been deleted. */
    forget(key: string): void;
    /** Returns the newest values that aren't known to be saved. */
    unsaved(): [key: string, value: Value][];
}

interface SaverPort<Value> {
    write(key: string, value: Value): Promise<void>;
    /** Called with the message of a failed write, and without one when the newest value of that key has been saved. */
    onProblem(key: string, message?: string): void;
    /** Called repeatedly while values are waiting and no write is answered. */
    onSilence(): void;
}

export function createSaver<Value>({ write, onProblem, onSilence }: SaverPort<Value>): Saver<Value> {
    /** The newest value of each key, until it is saved. */
    const sent = new Map<string, { value: Value; done: Promise<void> }>();
    let heardAt = 0;
    let listening: ReturnType<typeof setInterval> | undefined;

    function listenForSilence(): void {
        listening ??= setInterval(() => {
            if (sent.size === 0) {
                clearInterval(listening);
                listening = undefined;
            } else if (performance.now() - heardAt > patienceMs) {
                onSilence();
            }
        }, patienceMs / 2);
    }

    async function save(key: string, value: Value): Promise<void> {
        const isNewest = (): boolean => sent.get(key)?.value === value;
        do {
            try {
                await write(key, value);
                heardAt = performance.now();
                if (isNewest()) {
                    sent.delete(key);
                    onProblem(key);
                }
            } catch (error) {
                heardAt = performance.now();
                if (isNewest()) {
                    onProblem(key, (error as Error).message);
                    await pause(retryAfterMs);
                }
            }
        } while (isNewest());
    }

    return {
        changed(key, value) {
            if (sent.size === 0) {
                heardAt = performance.now();
            }
            const sending = { value, done: Promise.resolve() };
            sent.set(key, sending);
            sending.done = save(key, value);
            listenForSilence();
        },
        async saved(key) {
            while (sent.has(key)) {
                await sent.get(key)!.done;
            }
        },
        newest: (key) => sent.get(key)?.value,
        forget(key) {
            sent.delete(key);
            onProblem(key);
        },
        unsaved: () => [...sent].map(([key, { value }]) => [key, value]),
    };
}
