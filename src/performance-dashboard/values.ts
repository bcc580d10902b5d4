/*
 * Turns the dashboard's numbers and moments into text and chooses the upper end of a chart's
 * scale. The tables by unit are checked against Unit with satisfies, so a new unit doesn't compile
 * until it has both a text and a smallest scale.
 */
import type { Unit } from "../../backend/performance-dashboard/figures.ts";
import { sizeText } from "../files/fileFacts.ts";
import { roundBound } from "../pieces/roundBound.ts";
import { shownDuration } from "../pieces/shownTimes.ts";

/**
 * Values below ten keep one decimal: 3.14 becomes "3.1", but 31.4 becomes "31".
 */
const count = (value: number): string => value.toLocaleString("en", { maximumFractionDigits: value < 10 ? 1 : 0 });

export const valueText = {
    percent: (value) => `${count(value)} %`,
    sessions: (value) => count(value),
    "bytes per second": (value) => `${sizeText(value)}/s`,
    "per second": (value) => `${count(value)}/s`,
    seconds: (value) => shownDuration(value * 1000),
} satisfies Record<Unit, (value: number) => string>;

/** The smallest upper end of a chart's scale, so that small changes also look small. */
const least = { percent: 100, sessions: 4, "bytes per second": 1024 ** 2, "per second": 10, seconds: 1 } satisfies Record<Unit, number>;

/** A round number that isn't below any value. */
export function scaleOf(unit: Unit, largest: number): number {
    const value = Math.max(least[unit], largest);
    // Bytes are rounded in steps of 1024, so that the bound is round in the unit shown. For
    // 3,000,000, log2 is about 21.5, which gives a size of 1024 ** 2, and roundBound receives
    // about 2.86.
    const size = unit === "bytes per second" ? 1024 ** Math.floor(Math.log2(value) / 10) : 1;
    return roundBound(value / size) * size;
}

const options = { hour: "2-digit", minute: "2-digit" } as const;
/**
 * With isExact, the seconds are added, as in "09:12:05".
 */
export const clock = (at: number, isExact = false): string =>
    new Date(at).toLocaleTimeString("en-GB", { ...options, ...(isExact && { second: "2-digit" }) });

/** "09:12" for today, "3 January" for another day. */
export const dayOrClock = (at: number, now = Date.now()): string =>
    new Date(at).toDateString() === new Date(now).toDateString()
        ? clock(at)
        : new Date(at).toLocaleDateString("en-GB", { day: "numeric", month: "long" });

/** "41 days", "3 h 12 min". */
export const spanText = (ms: number): string => (ms >= 2 * 86_400_000 ? `${Math.floor(ms / 86_400_000)} days` : shownDuration(ms));
