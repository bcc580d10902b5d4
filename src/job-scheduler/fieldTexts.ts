// Converts the Agent's numbers to texts in fields and back. Converting a shown text back always gives the same number.
import { readAgentDate, writeAgentDate, writeAgentTime } from "../../backend/job-scheduler/mssql/agentJobsDateUtils.ts";
import { FREQUENCY, NO_END_DATE, WITHIN_DAY } from "../../backend/job-scheduler/mssql/constants.ts";
import type { ScheduleTimes } from "../../backend/job-scheduler/types/scheduleTypes.ts";
import { clockText } from "./scheduleWords.ts";

export interface FieldForm {
    show: (value: number) => string;
    /** Returns undefined if the text isn't valid for the field. */
    read: (text: string) => number | undefined;
    /** What the field accepts, as a message. */
    wants: string;
}

export const timeForm: FieldForm = { show: clockText, read: writeAgentTime, wants: "A time of the day, such as 23:30." };

export const dateForm: FieldForm = {
    show: (value) => readAgentDate(value) ?? "",
    read: writeAgentDate,
    wants: "A day, such as 2027-01-31.",
};

/** An empty text means no end date. Both 0 and the last possible date mean that, so the number from the server is kept. */
export const endDateForm = (before: number): FieldForm => {
    const none = before === 0 ? 0 : NO_END_DATE;
    return {
        show: (value) => (value === none ? "" : dateForm.show(value)),
        read: (text) => (text.trim() === "" ? none : writeAgentDate(text)),
        wants: "A day, such as 2027-01-31, or nothing for no end.",
    };
};

export const countForm = (least: number, most = 2_147_483_647): FieldForm => ({
    show: String,
    read: (text) => {
        const value = /^\s*\d+\s*$/.test(text) ? Number(text) : -1;
        return value >= least && value <= most ? value : undefined;
    },
    wants: `A whole number from ${least}${most < 2_147_483_647 ? ` to ${most}` : ""}.`,
});

/** How often a schedule repeats, in everyday words. */
export const paces = {
    once: "Once",
    days: "Every day",
    fewDays: "Every few days",
    weeks: "Every week",
    fewWeeks: "Every few weeks",
    months: "Every month",
    fewMonths: "Every few months",
    agentStarts: "When the Agent starts",
    idle: "When the computer is idle",
};
export type Pace = keyof typeof paces;

export function paceOf({ type, interval, recurrence }: ScheduleTimes): Pace {
    switch (type) {
        case FREQUENCY.once:
            return "once";
        case FREQUENCY.daily:
            return interval > 1 ? "fewDays" : "days";
        case FREQUENCY.weekly:
            return recurrence > 1 ? "fewWeeks" : "weeks";
        case FREQUENCY.agentStarts:
            return "agentStarts";
        case FREQUENCY.idle:
            return "idle";
        default:
            return recurrence > 1 ? "fewMonths" : "months";
    }
}

const monday = 2;

/** The changes for a new pace. Choosing the current pace changes nothing. */
export function paceChanges(times: ScheduleTimes, pace: Pace): Partial<ScheduleTimes> {
    const { type, interval } = times;
    const isMonthly = type === FREQUENCY.monthly || type === FREQUENCY.monthlyRelative;
    const wasDaily = type === FREQUENCY.daily;
    // Schedules without times during the day start at a single time.
    const plain = { interval: 0, relativeInterval: 0, recurrence: 0, subdayType: WITHIN_DAY.atTime, subdayInterval: 0 };
    const weekly = { type: FREQUENCY.weekly, relativeInterval: 0, interval: type === FREQUENCY.weekly ? interval : monday };
    const monthly = isMonthly ? {} : { type: FREQUENCY.monthly, interval: 1, relativeInterval: 0 };
    const changes: Record<Pace, Partial<ScheduleTimes>> = {
        once: { ...plain, type: FREQUENCY.once },
        days: { type: FREQUENCY.daily, interval: 1, relativeInterval: 0, recurrence: 0 },
        fewDays: { type: FREQUENCY.daily, interval: wasDaily ? Math.max(2, interval) : 2, relativeInterval: 0, recurrence: 0 },
        weeks: { ...weekly, recurrence: 1 },
        fewWeeks: { ...weekly, recurrence: 2 },
        months: { ...monthly, recurrence: 1 },
        fewMonths: { ...monthly, recurrence: 2 },
        agentStarts: { ...plain, type: FREQUENCY.agentStarts },
        idle: { ...plain, type: FREQUENCY.idle },
    };
    return pace === paceOf(times) ? {} : changes[pace];
}

/** Whether the schedule runs once on each of its days, not repeatedly. */
export const isAtTime = ({ subdayType }: ScheduleTimes): boolean => subdayType === 0 || subdayType === WITHIN_DAY.atTime;
