/** The time zone of a written time: this computer's, or UTC. */
export type Clock = "own" | "utc";

export const ownZone = Intl.DateTimeFormat().resolvedOptions().timeZone;

const two = (part: number): string => String(part).padStart(2, "0");

const dayOf = (at: Date): string => [at.getUTCFullYear(), two(at.getUTCMonth() + 1), two(at.getUTCDate())].join("-");

/** The time zone's offset from UTC in minutes. */
const aheadOfUtc = (at: number, clock: Clock): number => (clock === "utc" ? 0 : -new Date(at).getTimezoneOffset());

/** A time (in milliseconds since 1970) in the form in which users type it: "2027-01-07 18:00", with seconds if they aren't 0. */
export function writeMoment(at: number, clock: Clock): string {
    const shown = new Date(at + aheadOfUtc(at, clock) * 60_000);
    const seconds = shown.getUTCSeconds();
    return `${dayOf(shown)} ${two(shown.getUTCHours())}:${two(shown.getUTCMinutes())}${seconds === 0 ? "" : `:${two(seconds)}`}`;
}

/** Undefined if the text isn't a valid time, or if the clock skips that time in spring. A date alone means its beginning. */
export function readMoment(text: string, clock: Clock): number | undefined {
    const parts = /^\s*(\d{4})-(\d\d?)-(\d\d?)(?:[ T]+(\d\d?):(\d\d)(?::(\d\d))?)?\s*$/.exec(text)?.slice(1);
    if (!parts) {
        return undefined;
    }
    const [year = 0, month = 1, day = 1, hours = 0, minutes = 0, seconds = 0] = parts.map((part) => Number(part ?? 0));
    const at =
        clock === "utc"
            ? Date.UTC(year, month - 1, day, hours, minutes, seconds)
            : new Date(year, month - 1, day, hours, minutes, seconds).getTime();
    const asTyped = `${year}-${two(month)}-${two(day)} ${two(hours)}:${two(minutes)}${seconds === 0 ? "" : `:${two(seconds)}`}`;
    return writeMoment(at, clock) === asTyped ? at : undefined;
}

const units = [
    ["day", 86_400_000],
    ["hour", 3_600_000],
    ["minute", 60_000],
] as const;
const relative = new Intl.RelativeTimeFormat("en", { numeric: "always" });

/** "in 6 days", "3 hours ago". */
export function distanceOf(at: number, now = Date.now()): string {
    const away = at - now;
    const [unit, length] = units.find(([, one]) => Math.abs(away) >= one) ?? units[2];
    return relative.format(Math.round(away / length), unit);
}

/** The same time in the other time zone, if that differs, and how far away it is: "17:00 UTC, in 6 days". */
export function otherClock(at: number, clock: Clock, now = Date.now()): string {
    if (aheadOfUtc(at, "own") === 0) {
        return distanceOf(at, now);
    }
    const other = clock === "own" ? "utc" : "own";
    const [day, time] = writeMoment(at, other).split(" ");
    const isSameDay = writeMoment(at, clock).startsWith(day!);
    return `${isSameDay ? time : `${day} ${time}`} ${other === "utc" ? "UTC" : ownZone}, ${distanceOf(at, now)}`;
}
