import type { Call } from "../desktop/requests.ts";

/** Those who want to hear of something. */
export class Listeners<Told extends unknown[] = []> {
    private readonly all = new Set<(...told: Told) => void>();

    /** Returns what ends the listening. */
    readonly add = (listener: (...told: Told) => void): (() => void) => {
        this.all.add(listener);
        return () => this.all.delete(listener);
    };

    readonly tell = (...told: Told): void => this.all.forEach((listener) => listener(...told));
}

/**
 * The handler of a request that tells how things stand now and after each change. `onChange` calls back until what it has
 * returned is called.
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

/** The same for what is too large to be told whole after each change: `all` gives it once, in the form of changes, then only these follow. */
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
