const retryAfterMs = 3000;
/** Keeps a large text from being read whole at every key press. */
const charactersPerMs = 100_000;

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
    /** The newest value that is not known to be saved. */
    newest(key: string): Value | undefined;
    /** What is gone needs no saving. */
    forget(key: string): void;
    /** Sends at once what still waits for its turn. */
    flush(): void;
    /** The newest values that are not known to be saved. */
    unsaved(): [key: string, value: Value][];
}

/** `onProblem` gets the message of a write that failed, and nothing once that key's newest value has been saved. */
export function createSaver<Value>(
    write: (key: string, value: Value) => Promise<void>,
    onProblem: (key: string, message?: string) => void,
): Saver<Value> {
    /** Changes that are not sent yet. */
    const changes = new Map<string, () => Value>();
    /** The newest value sent, until it is saved. */
    const sent = new Map<string, { value: Value }>();
    const resting = new Set<string>();
    const lastSent = new Map<string, Promise<void>>();

    async function save(key: string, sending: { value: Value }): Promise<void> {
        while (sent.get(key) === sending) {
            try {
                await write(key, sending.value);
                if (sent.get(key) === sending) {
                    sent.delete(key);
                    onProblem(key);
                }
            } catch (error) {
                if (sent.get(key) === sending) {
                    onProblem(key, (error as Error).message);
                    await pause(retryAfterMs);
                }
            }
        }
    }

    function send(key: string): void {
        const read = changes.get(key);
        if (read && !resting.has(key)) {
            changes.delete(key);
            const sending = { value: read() };
            sent.set(key, sending);
            lastSent.set(key, save(key, sending));
            const rest = typeof sending.value === "string" ? Math.floor(sending.value.length / charactersPerMs) : 0;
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
        newest: (key) => (changes.has(key) ? changes.get(key)!() : sent.get(key)?.value),
        forget(key) {
            changes.delete(key);
            sent.delete(key);
            onProblem(key);
        },
        unsaved: () => [
            ...new Map([
                ...[...sent].map(([key, { value }]): [string, Value] => [key, value]),
                ...[...changes].map(([key, read]): [string, Value] => [key, read()]),
            ]),
        ],
    };
}
