import { isChange, isRefused, type FoundCalls, type RecordedCall } from "../../backend/mcp-audit/activity.ts";
import { counted, shownClock, shownDuration } from "../pieces/shownTimes.ts";

const dayLength = 24 * 60 * 60_000;

/** To the second, since an agent does a lot within a minute. */
export const clockOf = (at: number): string => new Date(at).toLocaleTimeString("en-GB");

/** Returns undefined for today. */
function dateOf(at: number): string | undefined {
    const now = Date.now();
    const midnight = new Date(now).setHours(0, 0, 0, 0);
    if (at >= midnight) {
        return undefined;
    }
    // The day before may have had 23 or 25 hours.
    if (at >= new Date(midnight - dayLength / 2).setHours(0, 0, 0, 0)) {
        return "Yesterday";
    }
    const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
    return new Date(at).toLocaleDateString("en-GB", { day: "numeric", month: "short", ...(!isThisYear && { year: "numeric" }) });
}

export function whenOf(at: number): string {
    const date = dateOf(at);
    return date === undefined ? clockOf(at) : `${date} ${shownClock(at)}`;
}

const times = (count: number): string => (count === 1 ? "once" : count === 2 ? "twice" : `${count.toLocaleString("en")} times`);

function listed(names: readonly string[]): string {
    const shown = names.length > 3 ? [...names.slice(0, 2), `${names.length - 2} others`] : names;
    return shown.length < 2 ? (shown[0] ?? "") : `${shown.slice(0, -1).join(", ")} and ${shown.at(-1)}`;
}

/** Returns the most important facts about today. */
export function headline({ reads, refused, changes }: FoundCalls["today"]): { first: string; more?: string } {
    const read = `It read ${reads === 0 ? "nothing" : times(reads)}.`;
    const more = refused === 0 ? read : `${read} ${counted(refused, "request")} ${refused === 1 ? "was" : "were"} refused.`;
    const namesOf = (some: typeof changes): string => listed([...new Set(some.map(({ place }) => place?.name ?? "something"))]);
    const lost = changes.filter(({ outcome, isRunning }) => outcome === "begun" && !isRunning);
    if (lost.length > 0) {
        return {
            first: `It started ${lost.length === 1 ? "a change" : counted(lost.length, "change")} of ${namesOf(lost)} today, and how ${lost.length === 1 ? "it" : "they"} ended isn't known.`,
            more: `Check what was changed there. ${more}`,
        };
    }
    const done = changes.filter(({ outcome }) => outcome === "done");
    if (done.length > 0) {
        const rows = done.reduce((sum, change) => sum + (change.rows ?? 0), 0);
        const what = `${rows > 0 ? `${counted(rows)} of ` : ""}${namesOf(done)}`;
        return { first: `Today it changed ${what}, ${times(done.length)}. You allowed ${done.length === 1 ? "it" : "each"}.`, more };
    }
    return reads + refused + changes.length === 0 ? { first: "Today it did nothing." } : { first: "Today it changed nothing.", more };
}

export const allowedOf = ({ allowed }: RecordedCall): string =>
    ({ "reads only": "Reads only", "by the user": "By you", "refused by the user": "No", refused: "No" })[allowed];

export interface Outcome {
    text: string;
    is: "done" | "failed" | "running" | "refused";
}

function rowsOf(call: RecordedCall): string {
    if (call.rows === undefined) {
        return "Done";
    }
    return isChange(call) ? (call.rows === 0 ? "Done" : `${counted(call.rows)} changed`) : counted(call.rows);
}

export function outcomeOf(call: RecordedCall): Outcome {
    if (isRefused(call)) {
        const gone = call.asked === undefined ? "Refused" : "Withdrawn before you answered";
        const why = { "read only": "Refused: read only", "not open": "Refused: not open to it" }[call.error ?? ""] ?? gone;
        return { is: "refused", text: call.allowed === "refused by the user" ? "You refused" : why };
    }
    const took = call.took === undefined ? "" : `, ${shownDuration(call.took)}`;
    switch (call.outcome) {
        case "begun":
            return call.isRunning ? { is: "running", text: "Running" } : { is: "failed", text: "Started, outcome unknown" };
        case "done":
            return { is: "done", text: `${rowsOf(call)}${took}` };
        case "cancelled":
            return { is: "failed", text: `Cancelled${took}` };
        default:
            // Some failures have no code, only the general name "Error".
            return { is: "failed", text: call.error === undefined || call.error === "Error" ? "Failed" : `Error ${call.error}` };
    }
}

/** Returns the heading of the panel. */
export function titleOf(call: RecordedCall): string {
    const where = call.place?.name ?? call.tool;
    const what = isRefused(call)
        ? `Refused on ${where}`
        : !isChange(call)
          ? `Read from ${where}`
          : call.outcome === "done"
            ? `Changed ${where}`
            : `Tried to change ${where}`;
    const date = dateOf(call.at);
    const day = date === undefined ? "" : date === "Yesterday" ? " yesterday" : ` on ${date}`;
    return `${what}${day} at ${clockOf(call.at)}`;
}
