/*
 * Turns the numeric codes of schedules into English, such as "Every weekday at 06:00".
 * scheduleWords joins the days, the times within a day and the end date; datesText leaves the days
 * empty if there is nothing to restrict. The parts are in lower case until the joined text gets
 * its capital. whenWords combines the schedules of one job.
 */
import { readAgentMoment, readAgentTime } from "../../backend/job-scheduler/mssql/agentJobsDateUtils.ts";
import { FREQUENCY, LAST_SECOND, NO_END_DATE, WITHIN_DAY } from "../../backend/job-scheduler/mssql/constants.ts";
import type { Schedule, ScheduleTimes } from "../../backend/job-scheduler/types/scheduleTypes.ts";
import { shownDate } from "./agentTimes.ts";

/** Flags for the days of a weekly schedule. */
export const weekdays: readonly (readonly [number, string])[] = [
    [2, "Monday"],
    [4, "Tuesday"],
    [8, "Wednesday"],
    [16, "Thursday"],
    [32, "Friday"],
    [64, "Saturday"],
    [1, "Sunday"],
];
/**
 * Sums of the flags above: 2 + 4 + 8 + 16 + 32 = 62, 64 + 1 = 65, and 127 for all seven.
 */
const [workdays, weekend, allDays] = [62, 65, 127];

/** Which of these days in a month, and which kind of day. */
export const ordinals: Record<number, string> = { 1: "first", 2: "second", 4: "third", 8: "fourth", 16: "last" };
/**
 * Plain numbers, not flags: 4 is Wednesday here, but Tuesday in `weekdays`.
 */
export const monthDays: Record<number, string> = {
    1: "Sunday",
    2: "Monday",
    3: "Tuesday",
    4: "Wednesday",
    5: "Thursday",
    6: "Friday",
    7: "Saturday",
    8: "day",
    9: "weekday",
    10: "weekend day",
};

const units: Record<number, string> = { [WITHIN_DAY.seconds]: "second", [WITHIN_DAY.minutes]: "minute", [WITHIN_DAY.hours]: "hour" };

/** "23:30", with seconds only if there are any. */
export const clockText = (time: number): string => readAgentTime(time).replace(/:00$/, "");

const every = (count: number, unit: string): string => (count > 1 ? `every ${count} ${unit}s` : `every ${unit}`);

const listed = (words: readonly string[]): string =>
    words.length > 1 ? `${words.slice(0, -1).join(", ")} and ${words.at(-1)}` : (words[0] ?? "no day");

/**
 * Days are named in the order of `weekdays`, so Sunday comes last. 20 = 4 + 16 gives "Tuesday and
 * Thursday", and 0 gives "no day".
 */
function daysText(days: number): string {
    return days === workdays
        ? "weekday"
        : days === weekend
          ? "Saturday and Sunday"
          : listed(weekdays.filter(([bit]) => days & bit).map(([, name]) => name));
}

/** The days on which a schedule runs; empty if it runs every day. */
function datesText({ type, interval, relativeInterval, recurrence }: ScheduleTimes): string {
    // `interval` means something else in each case: a number of days, a sum of flags, a day of the
    // month, or a key of `monthDays`.
    switch (type) {
        case FREQUENCY.daily:
            return interval > 1 ? every(interval, "day") : "";
        case FREQUENCY.weekly:
            if (recurrence > 1) {
                return `every ${recurrence} weeks on ${interval === workdays ? "all weekdays" : daysText(interval)}`;
            }
            return interval === allDays ? "" : `every ${daysText(interval)}`;
        case FREQUENCY.monthly:
            return `${every(recurrence, "month")} on day ${interval}`;
        default:
            // With a relative interval of 16 and an interval of 6 this gives "every month on the
            // last Friday".
            return `${every(recurrence, "month")} on the ${ordinals[relativeInterval] ?? "?"} ${monthDays[interval] ?? "?"}`;
    }
}

const capital = (text: string): string => `${text.charAt(0).toUpperCase()}${text.slice(1)}`;

/** "Every weekday at 06:00". */
export function scheduleWords(schedule: ScheduleTimes): string {
    const { type, subdayType, subdayInterval, startDate, endDate, startTime, endTime } = schedule;
    const at = `at ${clockText(startTime)}`;
    // These three types return early, because the phrases below are for schedules that repeat by
    // date.
    if (type === FREQUENCY.once) {
        return `Once, on ${shownDate(readAgentMoment(startDate, startTime) ?? "")} ${at}`;
    }
    if (type === FREQUENCY.agentStarts) {
        return "When the Agent starts";
    }
    if (type === FREQUENCY.idle) {
        return "When the computer is idle";
    }
    // Both values stand for a schedule without an end.
    const until = endDate === NO_END_DATE || endDate === 0 ? "" : `, until ${shownDate(readAgentMoment(endDate, 0)!)}`;
    const dates = datesText(schedule);
    const unit = units[subdayType];
    // No unit for repeating within the day, so the schedule runs once on each of its days, at the
    // start time.
    if (unit === undefined) {
        return capital(`${dates || "every day"} ${at}${until}`);
    }
    // The hours are left out if they cover the whole day. Otherwise, 15 minutes on workdays gives
    // "Every weekday, every 15 minutes from 08:00 to 18:00".
    const isWholeDay = startTime === 0 && endTime === LAST_SECOND;
    const within = `${every(subdayInterval, unit)}${isWholeDay ? "" : ` from ${clockText(startTime)} to ${clockText(endTime)}`}`;
    return capital(`${dates ? `${dates}, ` : ""}${within}${until}`);
}

/** When a job runs, with all its schedules. */
export function whenWords(schedules: readonly Schedule[]): string {
    // Schedules that are switched off are mentioned only if none is on. A job without schedules
    // gives an empty text, not "Switched off".
    const inForce = schedules.filter(({ enabled }) => enabled);
    return inForce.length > 0 || schedules.length === 0
        ? inForce.map(scheduleWords).join("; ")
        : `Switched off: ${schedules.map(scheduleWords).join("; ")}`;
}
