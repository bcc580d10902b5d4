// Times are the server's own, written as "2027-01-01T13:05:00". They are compared and shown as they are, since the server doesn't say in
// which time zone an old one was recorded.
import { shownDuration } from "../pieces/shownTimes.ts";

const dayLength = 86_400_000;

const dayOf = (moment: string): Date => new Date(`${moment.slice(0, 10)}T00:00:00Z`);

const clockOf = (moment: string, withSeconds: boolean): string => moment.slice(11, withSeconds ? 19 : 16);

/** "2 January 2027". */
export const shownDate = (moment: string): string =>
    dayOf(moment).toLocaleDateString("en-GB", { day: "numeric", month: "long", year: "numeric", timeZone: "UTC" });

/** "Today", "Sunday" within the coming week, or "28 December", with the year if it is a different one. */
export function shownDay(moment: string, now: string): string {
    const [day, today] = [dayOf(moment), dayOf(now)];
    const ahead = Math.round((day.getTime() - today.getTime()) / dayLength);
    const near: Partial<Record<number, string>> = { [-1]: "Yesterday", 0: "Today", 1: "Tomorrow" };
    const write = (options: Intl.DateTimeFormatOptions): string => day.toLocaleDateString("en-GB", { ...options, timeZone: "UTC" });
    const isSameYear = day.getUTCFullYear() === today.getUTCFullYear() || Math.abs(ahead) < 180;
    return (
        near[ahead]
        ?? (ahead > 1 && ahead < 7
            ? write({ weekday: "long" })
            : write({ day: "numeric", month: "long", ...(!isSameYear && { year: "numeric" }) }))
    );
}

/** "Today 09:30". */
export const shownMoment = (moment: string, now: string): string => `${shownDay(moment, now)} ${clockOf(moment, false)}`;

export const shownClock = (moment: string): string => clockOf(moment, true);

/** Fractions of a second aren't shown. */
export const shownSpan = (seconds: number): string => (seconds < 1 ? "under 1 s" : shownDuration(seconds * 1000));

/** In seconds. */
export const secondsBetween = (from: string, to: string): number => (Date.parse(`${to}Z`) - Date.parse(`${from}Z`)) / 1000;

/** The moment that many seconds later. */
export const laterBy = (moment: string, seconds: number): string =>
    new Date(Date.parse(`${moment}Z`) + seconds * 1000).toISOString().slice(0, 19);
