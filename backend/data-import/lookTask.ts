import { explained } from "../files/problems.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { lookThrough } from "./lookThrough.ts";
import type { FileKnown, FileSeen } from "./requests.ts";

/** The user is told no more often (ms). */
const tellEvery = 100;

export interface LookOrder {
    file: string;
    known: FileKnown;
}

/** Looks through a whole file and tells which share of it (0 to 1) has been read. */
export default job(({ file, known }: LookOrder, send: (share: number) => Promise<void>, signal): Promise<FileSeen> => {
    watchParent();
    let toldAt = Date.now();
    return explained(file, () =>
        lookThrough(file, known, async (share) => {
            if (Date.now() - toldAt > tellEvery) {
                toldAt = Date.now();
                await send(share);
            }
            signal.throwIfAborted();
        }),
    );
});
