import { setTimeout as wait } from "node:timers/promises";
import type { FileProcess } from "./fileProcess.ts";
import type { FileState } from "./requests.ts";

/** In ms. Network disks report no changes by themselves, so every file is asked about. */
const pause = 2000;
/** A file whose disk is silent is left alone for longer. */
const pauseAfterFailure = 60_000;
/** Many programs save by another file that takes the place of the old one, so that for a moment there is none. */
const longestGap = 300;

/** Tells a file's state as it is, then whenever its content has become another. */
export async function watchFile(
    files: FileProcess,
    path: string,
    signal: AbortSignal,
    tell: (state: FileState | null) => unknown,
): Promise<void> {
    const next = async (ms: number): Promise<unknown> => wait(ms, undefined, { signal }).catch(() => {});
    let last: FileState | null | undefined;
    while (!signal.aborted) {
        try {
            let state = await files.ask("lookAgain", path, last ?? null);
            if (!state && last) {
                await next(longestGap);
                state = await files.ask("lookAgain", path, null);
            }
            if (last === undefined || state?.stamp !== last?.stamp) {
                tell(state);
            }
            last = state;
            await next(pause);
        } catch {
            await next(pauseAfterFailure);
        }
    }
}
