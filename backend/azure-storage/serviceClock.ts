/** How far the services' clock is ahead of this computer's, by their latest answer (ms). */
let ahead = 0;
/** Both the answers and the times of files are told in whole seconds (ms). */
const tolerance = 2000;

/** `date` is what an answer's head says. */
export function noteServiceTime(date: string | undefined): void {
    const at = Date.parse(date ?? "");
    if (!Number.isNaN(at)) {
        ahead = at - Date.now();
    }
}

/** Whether a file has been changed, by the service's clock, after a moment of this computer's. */
export const wasChangedAfter = (changed: number | undefined, moment: number | undefined): boolean =>
    changed !== undefined && moment !== undefined && changed > moment + ahead + tolerance;
