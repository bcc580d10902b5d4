/** How far the services' clock is ahead of this computer's, according to the latest answer. In milliseconds. */
let ahead = 0;
/** The tolerance in milliseconds: answers and files only have times in whole seconds. */
const tolerance = 2000;

/** `date` is the header of an answer. */
export function noteServiceTime(date: string | undefined): void {
    const at = Date.parse(date ?? "");
    if (!Number.isNaN(at)) {
        ahead = at - Date.now();
    }
}

/** Whether a file was changed, by the service's clock, after a time on this computer's clock. */
export const wasChangedAfter = (changed: number | undefined, moment: number | undefined): boolean =>
    changed !== undefined && moment !== undefined && changed > moment + ahead + tolerance;
