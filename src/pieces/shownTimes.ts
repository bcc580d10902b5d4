export { counted } from "../../backend/counted.ts";

/** Returns a duration in its shortest readable form. */
export function shownDuration(ms: number): string {
    if (ms < 1000) {
        return `${Math.round(ms)} ms`;
    }
    if (ms < 60_000) {
        return `${(ms / 1000).toLocaleString("en", { maximumFractionDigits: ms < 10_000 ? 1 : 0 })} s`;
    }
    const seconds = Math.round(ms / 1000);
    const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60)];
    return hours > 0 ? `${hours} h ${minutes} min` : `${minutes} min ${seconds % 60} s`;
}

/** "17:45:03" for today, "2 January, 17:45:03" for another day. */
export function shownSecond(at: number, now = new Date()): string {
    const then = new Date(at);
    const day =
        then.toDateString() === now.toDateString() ? "" : `${then.toLocaleDateString("en-GB", { day: "numeric", month: "long" })}, `;
    return `${day}${then.toLocaleTimeString("en-GB")}`;
}

/** Returns the hour and minute of a time (in milliseconds since 1970) in the user's time zone. */
export const shownClock = (at: number): string => new Date(at).toLocaleTimeString("en-GB", { hour: "2-digit", minute: "2-digit" });
