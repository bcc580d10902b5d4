import { setTimeout as wait } from "node:timers/promises";
import type { FileProcess } from "./fileProcess.ts";
import type { FileState } from "./requests.ts";

/** In milliseconds. Network disks don't report changes, so every file is checked regularly. */
const pause = 2000;
/** A file whose disk doesn't answer is checked less often. */
const pauseAfterFailure = 60_000;
/** Many programs save by replacing the old file with a new one, so it may be missing for a moment. */
const longestGap = 300;

/** Reports a file's current state, and then each change of its content. */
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
