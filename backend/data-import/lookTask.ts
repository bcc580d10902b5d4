import { explained } from "../files/problems.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { lookThrough } from "./lookThrough.ts";
import type { FileKnown, FileSeen, LookPart } from "./requests.ts";

/** The shortest time between two progress reports, in milliseconds. */
const tellEvery = 100;

export interface LookOrder {
    file: string;
    known: FileKnown;
}

/** Reads a complete file to guess its columns, and reports how long that took (in milliseconds). */
export default job(
    async ({ file, known }: LookOrder, send: (part: LookPart) => Promise<void>, signal): Promise<FileSeen & { ms: number }> => {
        watchParent();
        const began = performance.now();
        let toldAt = Date.now();
        const tell = async (part: LookPart): Promise<void> => {
            if (typeof part !== "number" || Date.now() - toldAt > tellEvery) {
                toldAt = Date.now();
                await send(part);
            }
            signal.throwIfAborted();
        };
        const seen = await explained(file, () => lookThrough(file, known, tell));
        return { ...seen, ms: performance.now() - began };
    },
);
