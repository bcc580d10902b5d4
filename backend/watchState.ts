import type { Call } from "../desktop/requests.ts";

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
        while (!signal.aborted) {
            const changed = new Promise<void>((resolve) => {
                wake = resolve;
            });
            await send(await state());
            await changed;
        }
        stop();
    },
});
