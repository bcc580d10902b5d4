import type { SessionState } from "./requests.ts";

/** Describes what was lost with a session that ended unexpectedly, as far as that can be known. */
export function whatIsLost(
    { transaction, pendingRows, run }: Pick<SessionState, "transaction" | "pendingRows" | "run">,
    wasIdle = false,
): string {
    const isRunning = !wasIdle && run !== undefined && run.ms === undefined;
    const changes = pendingRows ? ` with ${pendingRows} changed row${pendingRows === 1 ? "" : "s"}` : "";
    const lost: string[] = [];
    if (transaction !== "none") {
        lost.push(`Its open transaction${changes} is rolled back${isRunning ? ", unless the running statement committed it" : ""}.`);
    } else if (isRunning) {
        lost.push("It isn't known whether the running statement took effect.");
    }
    return [...lost, "Temporary tables and settings are gone."].join(" ");
}
