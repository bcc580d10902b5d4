/*
 * Turns the counters and state of a transfer into a fraction and short English texts. The results
 * depend on the arguments alone, and nothing is kept between calls. Table copies branch off to
 * their own wording, as they have no total to compare with. Other transfers are measured in bytes
 * once a byte total is known, and in files until then.
 */
import type { Transfer } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import { sizeText } from "../files/fileFacts.ts";
import { counted, shownDuration } from "../pieces/shownTimes.ts";

/** The progress from 0 to 1, measured in bytes if possible, otherwise in files. */
export function shareOf({ files, bytes }: Transfer): number {
    // Without a byte total, skipped files count as dealt with: 3 done and 2 skipped of 10 give
    // 0.5.
    const [done, all] = bytes.all > 0 ? [bytes.done, bytes.all] : [files.done + files.skipped, files.all];
    // An empty total gives 0 instead of the NaN of 0 / 0, and the cap holds the share at 1 if more
    // is done than was counted.
    return all === 0 ? 0 : Math.min(1, done / all);
}

/** The number of entities in a table is unknown until all of them have been read. */
function tableText({ state, bytes, speed }: Transfer): string {
    // For a table copy, `bytes.done` holds the number of entities, so it must not go through
    // `sizeText`. 12345 becomes "12,345 entities".
    const amount = bytes.done === 1 ? "1 entity" : `${bytes.done.toLocaleString("en")} entities`;
    switch (state) {
        case "running":
            return `${amount} so far${speed > 0 ? `, ${Math.round(speed).toLocaleString("en")} a second` : ""}`;
        case "paused":
            return `Paused at ${amount}`;
        case "done":
            return `Done, ${amount}`;
        default:
            return amount;
    }
}

/** "746 files, 18 MB/s, 2 min left" */
export function progressText(transfer: Transfer): string {
    const { state, files, bytes, speed, kind } = transfer;
    if (kind === "copyTable") {
        return tableText(transfer);
    }
    const amount = bytes.all > 0 ? `${sizeText(bytes.done)} of ${sizeText(bytes.all)}` : `${files.done} of ${counted(files.all, "file")}`;
    switch (state) {
        case "counting":
            return files.all === 0 ? "Counting" : `${counted(files.all, "file")} so far`;
        case "running": {
            if (speed === 0) {
                return amount;
            }
            // The speed has the unit of whichever total is in use, so the amount left must be
            // taken from the same one.
            const isCounted = bytes.all === 0;
            const left = isCounted ? files.all - files.done : bytes.all - bytes.done;
            const pace = isCounted ? `${Math.round(speed)} a second` : `${sizeText(speed)}/s`;
            // The time is in milliseconds: 100 files left at 20 a second give 5000. The lower
            // limit of 1000 applies when almost nothing is left, and a speed of 0 has already
            // returned above, so the division is sound.
            return `${amount}, ${pace}, ${shownDuration(Math.max(1000, (1000 * left) / speed))} left`;
        }
        case "paused":
            return `Paused at ${amount}`;
        case "done":
            // Deleting names only files, a single file only its size, and several files both, as
            // in "Done, 2 files, 6 bytes". The skipped part is added only if there is one.
            return [
                "Done",
                kind === "delete"
                    ? counted(files.done, "file")
                    : files.all > 1
                      ? `${counted(files.done, "file")}, ${sizeText(bytes.done)}`
                      : sizeText(bytes.done),
                ...(files.skipped > 0 ? [`${counted(files.skipped, "file")} skipped`] : []),
            ].join(", ");
        case "failed":
        case "asks":
            return files.all === 1 ? "Not done" : `${files.done} of ${counted(files.all, "file")} done`;
        case "stopping":
            return "Removing incomplete files";
        case "stuck":
            return "Can't continue";
    }
}

/** "2 under way, 1 failed, 1 done" */
export function summaryText(transfers: readonly Transfer[]): string {
    const count = (...states: Transfer["state"][]): number => transfers.filter(({ state }) => states.includes(state)).length;
    const parts: [number, string][] = [
        [count("counting", "running", "stopping"), "under way"],
        [count("paused"), "paused"],
        [count("asks"), "waiting for you"],
        [count("failed", "stuck"), "failed"],
        [count("done"), "done"],
    ];
    // Groups with a count of 0 are dropped, so an empty list gives an empty text.
    return parts.flatMap(([number, words]) => (number > 0 ? [`${number} ${words}`] : [])).join(", ");
}
