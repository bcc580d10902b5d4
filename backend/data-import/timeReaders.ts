import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { misfit, type ValueReader } from "./valueReader.ts";
import { plainTime, readTime } from "./writtenTimes.ts";

const notADay = misfit("Not a date");
const notATime = misfit("Not a time");
const notAMoment = misfit("Not a date with a time");
const hasClock = misfit("Has a time of day, which a date can't store");
const hasSeconds = misfit("Has seconds, which the column can't store");
const hasZone = misfit("Has a time zone, which the column can't store");

/** The user hasn't said yet which of the two is the day in "03/04/2026". */
export const openOrder = misfit("Day and month could be either way round");

/** Returns undefined if the column can't store the complete fraction of a second. It is never cut. */
function clockWithin(clock: string, digits: number): string | undefined {
    const [seconds, fraction = ""] = clock.split(".") as [string, string?];
    if (/[1-9]/.test(fraction.slice(digits))) {
        return undefined;
    }
    const kept = fraction.slice(0, digits);
    return kept === "" ? seconds : `${seconds}.${kept}`;
}

/** In a column for dates, 20260403 can only be a day. All servers read it that way. */
const withDashes = (text: string): string => text.replace(/^(\d{4})(\d\d)(\d\d)$/, "$1-$2-$3");

/** A duration may be longer than a day, or negative. Timesheets write it without seconds. */
const duration = /^(?:-\d|-?\d{2,3}):[0-5]\d(:[0-5]\d(?:\.\d{1,6})?)?$/;

export function momentReader(type: Extract<CanonicalType, { kind: "time" | "timestamp" }>, dayFirst: boolean | undefined): ValueReader {
    const { kind, digits = 9 } = type;
    const isMoment = kind === "timestamp";
    const wrong = isMoment ? notAMoment : notATime;
    const tooExact = misfit(
        digits === 0 ? "Has fractions of a second, which the column can't store" : `More than ${digits} decimal places in the seconds`,
    );
    return (text) => {
        const lasting = kind === "time" && type.isDuration && duration.exec(text);
        if (lasting) {
            return lasting[1] === undefined ? `${text}:00` : text;
        }
        if (isMoment) {
            const length = plainTime(text, 0, text.length);
            if (length === 10 || (length > 0 && !type.isToMinutes)) {
                return length === 19 ? text : `${text} 00:00:00`;
            }
        }
        const time = readTime(withDashes(text), dayFirst);
        if (!time || isMoment !== (time.date !== undefined)) {
            return wrong;
        }
        if (time.order === "either" && dayFirst === undefined) {
            return openOrder;
        }
        if (kind === "timestamp" && type.isToMinutes && !/:00(?:\.0+)?$/.test(time.clock ?? ":00")) {
            return hasSeconds;
        }
        const clock = clockWithin(time.clock ?? "00:00:00", digits);
        if (clock === undefined) {
            return tooExact;
        }
        // Without its zone, the value would be another time, unless the zone is UTC.
        if (!type.hasZone && time.zone !== undefined && time.zone !== "+00:00") {
            return hasZone;
        }
        // Without a zone, the time is in the connection's time zone.
        return `${isMoment ? `${time.date} ` : ""}${clock}${(type.hasZone && time.zone) || ""}`;
    };
}

export function dayReader(dayFirst: boolean | undefined): ValueReader {
    return (text) => {
        if (plainTime(text, 0, text.length) === 10) {
            return text;
        }
        const time = readTime(withDashes(text), dayFirst);
        return time?.date === undefined
            ? notADay
            : time.order === "either" && dayFirst === undefined
              ? openOrder
              : time.clock !== undefined && !/^00:00:00(?:\.0+)?$/.test(time.clock)
                ? hasClock
                : time.date;
    };
}
