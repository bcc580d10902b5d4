const retryAfterMs = 3000;
/** So long the back end may owe an answer before the user hears of it. */
const patienceMs = 2000;

const pause = (ms: number): Promise<void> =>
    new Promise((resolve) => {
        setTimeout(resolve, ms);
    });

/** Sends each value out of the window as soon as it changes, and again until it is saved. */
export interface Saver<Value> {
    changed(key: string, value: Value): void;
    /** Settles when nothing of this key is left to save. */
    saved(key: string): Promise<void>;
    /** The newest value that is not known to be saved. */
    newest(key: string): Value | undefined;
    /** What is gone needs no saving. */
    forget(key: string): void;
    /** The newest values that are not known to be saved. */
    unsaved(): [key: string, value: Value][];
}

interface SaverPort<Value> {
    write(key: string, value: Value): Promise<void>;
    /** Gets the message of a write that failed, and nothing once that key's newest value has been saved. */
    onProblem(key: string, message?: string): void;
    /** Is called again and again while values wait and no write gets an answer. */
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
