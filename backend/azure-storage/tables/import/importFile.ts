/*
 * Checks a file completely before an import, and gives a running import its access to the file and
 * the tables. Both ways read the rows with `readEntities` and identify the content with `stampOf`,
 * so an import can compare its file with the one that was checked.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { Call } from "../../../../desktop/requests.ts";
import { explained } from "../../../files/problems.ts";
import { wholePath } from "../../../files/folders.ts";
import type { BrokenLine, CheckedFile } from "../requests.ts";
import type { TablePort } from "../tablePort.ts";
import { entityFileForm, readEntities } from "./entityFile.ts";
import type { TablesIoPort } from "./tablesIoPort.ts";

/** The number of lines that are reported with a reason. Longer lists would be useless. */
const mostBroken = 20;

async function stampOf(file: string, signal: AbortSignal): Promise<string> {
    const hash = createHash("sha256");
    for await (const piece of createReadStream(file, { highWaterMark: 1 << 20, signal }) as AsyncIterable<Buffer>) {
        hash.update(piece);
    }
    return hash.digest("hex");
}

/** Checks every value of a file before anything is written. */
export async function checkFile({ signal, send }: Call<number>, path: string): Promise<CheckedFile> {
    const file = wholePath(path);
    return explained(file, async () => {
        // The stamp is taken before the rows are read. If the file changes in between, the stamp
        // no longer fits, and the import refuses to start.
        const stamp = await stampOf(file, signal);
        const form = await entityFileForm(file);
        const found: BrokenLine[] = [];
        let of = 0;
        let brokenCount = 0;
        for await (const { entities, broken, share } of readEntities(file, form)) {
            signal.throwIfAborted();
            of += entities.length;
            brokenCount += broken.length;
            // Fills the list up to the limit: with 15 lines found and 10 new ones, 5 are added.
            // `brokenCount` still counts all of them.
            found.push(...broken.slice(0, mostBroken - found.length));
            await send(share);
        }
        return { file, stamp, of, untyped: form.untyped, broken: found, brokenCount };
    });
}

export const tablesIo = ({ write, look }: TablePort): TablesIoPort => ({
    write,
    look,
    stampOf,
    // Cheap enough to compare before every step, whereas a stamp needs the whole file to be read.
    async momentOf(file) {
        const { size, mtimeMs, ino } = await stat(file);
        return `${size} ${mtimeMs} ${ino}`;
    },
    async *read(file) {
        yield* readEntities(file, await entityFileForm(file));
    },
});
