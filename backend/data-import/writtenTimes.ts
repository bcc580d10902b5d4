/** A date, a time of day or both, as written in a file. */
export interface WrittenTime {
    /** "2026-04-03"; missing for a time of day. */
    date?: string;
    /** "07:58:00.5"; missing for a day. */
    clock?: string;
    /** "+02:00". */
    zone?: string;
    /** Whether day and month can only be, or could be, swapped; missing if the year comes first or the month is a word. */
    order?: "day first" | "month first" | "either" | "same";
}

const daysInMonth = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31];
const months = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
const wholeMonths = new Set(
    "january february march april may june july august september october november december sept".split(" ").concat(months),
);

const isDay = (year: number, month: number, day: number): boolean =>
    year > 0
    && month > 0
    && day > 0
    && day <= (daysInMonth[month - 1] ?? 0)
    && (month !== 2 || day < 29 || (year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0)));

const twoDigits = (text: string, at: number): number => {
    const tens = text.charCodeAt(at) - 48;
    const ones = text.charCodeAt(at + 1) - 48;
    return tens >= 0 && tens <= 9 && ones >= 0 && ones <= 9 ? tens * 10 + ones : -1;
};

/**
 * Returns the length if the value has the spelling that all engines accept: 10 for "2026-04-03", 19 for "2026-04-03 07:58:00", otherwise 0.
 * Most values do, and this check is many times faster than trying every other format.
 */
export function plainTime(text: string, from: number, to: number): 0 | 10 | 19 {
    const length = to - from;
    if ((length !== 10 && length !== 19) || text.charCodeAt(from + 4) !== 45 || text.charCodeAt(from + 7) !== 45) {
        return 0;
    }
    const century = twoDigits(text, from);
    const year = twoDigits(text, from + 2);
    if (century < 0 || year < 0 || !isDay(century * 100 + year, twoDigits(text, from + 5), twoDigits(text, from + 8))) {
        return 0;
    }
    if (length === 10) {
        return 10;
    }
    const hour = twoDigits(text, from + 11);
    const minute = twoDigits(text, from + 14);
    const second = twoDigits(text, from + 17);
    const isClock =
        text.charCodeAt(from + 10) === 32
        && text.charCodeAt(from + 13) === 58
        && text.charCodeAt(from + 16) === 58
        && hour >= 0
        && hour < 24
        && minute >= 0
        && minute < 60
        && second >= 0
        && second < 60;
    return isClock ? 19 : 0;
}

/** Some countries write "2026. 04. 03." or "3. 4. 2026". */
const yearFirst = /^(\d{4})([-/]|\. ?)(\d\d?)\2(\d\d?)\.?(?=$|[T ,])/;
const yearLast = /^(\d\d?)([-/]|\. ?)(\d\d?)\2(\d{4})\.?(?=$|[T ,])/;
/** With two digits for the year, dates with dots always begin with the day. "25/12/31" could also begin with the year. */
const shortYearLast = /^(\d\d)(\.)(\d\d)\2(\d\d)(?=$|[ ,])|^(\d\d?)(\/)(\d\d?)\6(\d\d)(?=$|[ ,])/;
const namedDay = /^(\d\d?)[-/ .]{1,2}([a-z]{3,9})[-/ .]{1,2}(\d{4}|\d\d)(?=$|[T ,])/i;
const namedMonth = /^([a-z]{3,9})\.? (\d\d?),? (\d{4})(?=$|[T ,])/i;
const clock = /^(\d\d?):(\d\d)(?::(\d\d)(?:[.,](\d{1,9}))?)?(?: ?([ap])\.?m\.?)?(?: ?(z|(?:utc|gmt)(?:[-+]\d\d?)?|[-+]\d\d(?::?\d\d)?))?$/i;

/** "26.01.02" may also begin with the year, and "01.02.10" may be a version. */
const leastDottedYear = 15;

/** A date such as "25.12.26", with its first and its last number. */
export const shortDotted = /^(\d\d)\.\d\d\.(\d\d)(?=$|[ ,])/;

/** "25/12/26" may also begin with the year, but "31/12/26" doesn't. */
const latestYear = (new Date().getFullYear() + 1) % 100;

/** Contracts end a few years from now. Later years up to 69 could be in either century: some people were born in 1938. */
const surelyNext = latestYear + 4;
const fullYear = (year: string): string => {
    const number = Number(year);
    return year.length === 4 ? year : number <= surelyNext ? `20${year}` : number < 70 ? "0" : `19${year}`;
};

const range = (numbers: ReadonlySet<number>): number => Math.max(...numbers) - Math.min(...numbers);

/**
 * Whether dates such as "25.12.26" seem to begin with the year, given all their first and last numbers. The first ones then include some that
 * can't be days, or they are fewer and closer together than the last ones, some of which can't be years.
 */
export function beginWithYear(first: ReadonlySet<number>, last: ReadonlySet<number>): boolean {
    const mayBeYears = ![...first].some((number) => number > latestYear && number <= 31) && Math.max(...last) <= 31;
    // Contracts begin on the first or in the middle of a month.
    const areUsualDays = [...first].every((number) => number === 1 || number === 15);
    const areCloser = !areUsualDays && first.size < last.size && range(first) < range(last);
    return mayBeYears && (Math.max(...first) > 31 || (areCloser && Math.min(...last) < leastDottedYear));
}

const padded = (number: number | string, digits = 2): string => String(number).padStart(digits, "0");

function readDay(text: string, dayFirst: boolean | undefined): { length: number; date: string; order?: WrittenTime["order"] } | undefined {
    function written(length: number, short: string, month: number, day: number, order?: WrittenTime["order"]): ReturnType<typeof readDay> {
        const year = fullYear(short);
        return isDay(Number(year), month, day) ? { length, date: `${year}-${padded(month)}-${padded(day)}`, order } : undefined;
    }
    let found = yearFirst.exec(text);
    if (found) {
        return written(found[0].length, found[1]!, Number(found[3]), Number(found[4]));
    }
    found = yearLast.exec(text) ?? shortYearLast.exec(text);
    if (found) {
        const [all, first, separator, second, year] = found.filter((part) => part !== undefined) as [
            string,
            string,
            string,
            string,
            string,
        ];
        const [one, other] = [Number(first), Number(second)];
        if (year.length === 2 && separator === ".") {
            return Number(year) < leastDottedYear ? undefined : written(all.length, year, other, one, "day first");
        }
        if (year.length === 2 && one > 12 && one <= latestYear && dayFirst !== true) {
            return undefined;
        }
        const order = one === other ? "same" : one > 12 ? "day first" : other > 12 ? "month first" : "either";
        const isDayFirst = dayFirst ?? order !== "month first";
        return written(all.length, year, isDayFirst ? other : one, isDayFirst ? one : other, order);
    }
    found = namedDay.exec(text);
    const isNamedDay = found !== null;
    found ??= namedMonth.exec(text);
    if (found) {
        const [all, first, second, year] = found as unknown as [string, string, string, string];
        const [day, month] = isNamedDay ? [first, second] : [second, first];
        const name = month.toLowerCase();
        return wholeMonths.has(name) ? written(all.length, year, months.indexOf(name.slice(0, 3)) + 1, Number(day)) : undefined;
    }
    return undefined;
}

/** Returns undefined if there is no such time of day. */
function readClock(text: string): Pick<WrittenTime, "clock" | "zone"> | undefined {
    const [found, hours, minutes, seconds = "0", fraction, half, zone] = clock.exec(text) ?? [];
    if (found === undefined) {
        return undefined;
    }
    const isAfternoon = half?.toLowerCase() === "p";
    const hour = half === undefined ? Number(hours) : (Number(hours) % 12) + (isAfternoon ? 12 : 0);
    if (hour > 23 || (half !== undefined && (Number(hours) < 1 || Number(hours) > 12)) || Number(minutes) > 59 || Number(seconds) > 59) {
        return undefined;
    }
    // "+0130", or "GMT+1" without a zero.
    const [, sign, zoneHours, zoneMinutes = "00"] = /([-+])(\d\d?):?(\d\d)?$/.exec(zone ?? "") ?? [];
    const offset = zone === undefined ? undefined : sign === undefined ? "+00:00" : `${sign}${padded(zoneHours!)}:${zoneMinutes}`;
    return {
        clock: `${padded(hour)}:${minutes}:${padded(seconds)}${fraction === undefined ? "" : `.${fraction}`}`,
        ...(offset !== undefined && { zone: offset }),
    };
}

/**
 * Reads a date, a time or both in the usual formats. `dayFirst` gives the order in "03/04/2026"; without it, each value is read in
 * whichever way is valid. Years must have four digits.
 */
export function readTime(text: string, dayFirst?: boolean): WrittenTime | undefined {
    const day = readDay(text, dayFirst);
    if (day?.length === text.length) {
        return { date: day.date, order: day.order };
    }
    const rest = day ? text.slice(day.length).replace(/^(?:T|,? +)/, "") : text;
    const time = readClock(rest);
    return time && { ...(day && { date: day.date, order: day.order }), ...time };
}
