import type { Call } from "../desktop/requests.ts";

/** A set of listeners for an event. */
export class Listeners<Told extends unknown[] = []> {
    private readonly all = new Set<(...told: Told) => void>();

    /** Returns a function that removes the listener. */
    readonly add = (listener: (...told: Told) => void): (() => void) => {
        this.all.add(listener);
        return () => this.all.delete(listener);
    };

    readonly tell = (...told: Told): void => this.all.forEach((listener) => listener(...told));
}

/**
 * Creates the handler of a request that reports the current state, and reports it again after each change. `onChange` adds a listener and
 * returns a function that removes it.
 */
export const watchState = <State>(
    state: () => Promise<State>,
    onChange: (listener: () => void) => () => void,
): { lasting: (call: Call<State>) => Promise<void> } => ({
    async lasting({ signal, send }) {
        let wake: (() => void) | undefined;
        const stop = onChange(() => wake?.());
        signal.addEventListener("abort", () => wake?.());
        try {
            while (!signal.aborted) {
                const changed = new Promise<void>((resolve) => {
                    wake = resolve;
                });
                await send(await state());
                await changed;
            }
        } finally {
            stop();
        }
    },
});

/**
 * Like `watchState`, for states that are too large to be sent in full after each change. `all` returns the current state as changes; after
 * that, only new changes are sent.
 */
export const watchChanges = <Change>(
    all: () => Iterable<Change>,
    changes: Listeners<[Change]>,
    ready: () => Promise<unknown> = async () => {},
): { lasting: (call: Call<Change>) => Promise<void> } => ({
    async lasting({ signal, send }) {
        await ready();
        for (const change of all()) {
            void send(change);
        }
        const stop = changes.add((change) => void send(change));
        await new Promise<void>((resolve) => {
            signal.addEventListener("abort", () => resolve());
            if (signal.aborted) {
                resolve();
            }
        });
        stop();
    },
});
