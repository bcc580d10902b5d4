/** What a number in a sheet stands for, according to its format. */
export type NumberFormat = "number" | "day" | "moment" | "clock" | "duration" | CodeFormat;

/** For codes with a fixed number of digits, such as "00000" for the postal code 01067. */
interface CodeFormat {
    code: string;
}

const msInDay = 86_400_000;
const msInHour = 3_600_000;
/** The day number of 1 January 1970 when days are counted from 1900 and from 1904. */
const dayOf1970 = { from1900: 25_569, from1904: 24_107 };
/** Excel counts a 29 February 1900 that never existed, so its earlier dates are off by one. It has none before 1900. */
const firstRightDay = 60;

/** Formats that every workbook has without listing them. */
function builtInFormat(id: number): NumberFormat | undefined {
    if ((id >= 14 && id <= 17) || (id >= 27 && id <= 31) || id === 36 || (id >= 50 && id <= 58)) {
        return "day";
    }
    if ((id >= 18 && id <= 21) || (id >= 32 && id <= 35) || id === 45 || id === 47) {
        return "clock";
    }
    return id === 22 ? "moment" : id === 46 ? "duration" : undefined;
}

/** Recognises dates and times by the letters in a format, such as "dd.mm.yyyy hh:mm". */
export function numberFormat(id: number, code = ""): NumberFormat {
    const known = builtInFormat(id);
    if (known) {
        return known;
    }
    // Only the section for positive numbers counts, without texts, colours and languages.
    const [first] = code.split(";") as [string];
    const digits = first.replaceAll(/\\(.)/g, "$1");
    if (/^0[0 /-]*0[0 /-]*0$/.test(digits)) {
        return { code: digits };
    }
    const signs = first.replaceAll(/"[^"]*"|\\.|_.|\*./g, "");
    if (/\[(?:h+|m+|s+)\]/i.test(signs)) {
        return "duration";
    }
    const letters = signs.replaceAll(/\[[^\]]*\]|general|standard|am\/pm|a\/p/gi, "");
    const hasClock = /[hs]/i.test(letters);
    const hasDay = /[yd]/i.test(letters) || (/m/i.test(letters) && !hasClock);
    return hasDay ? (hasClock ? "moment" : "day") : hasClock ? "clock" : "number";
}

/** Returns a number with the digits and signs of its format: 1067 is 01067 with "00000". */
export function sheetCode(text: string, code: string): string {
    if (!/^\d+$/.test(text)) {
        return text;
    }
    const places = code.replaceAll(/[^0]/g, "").length;
    const digits = text.padStart(places, "0");
    let next = digits.length - places;
    return digits.slice(0, next) + code.replaceAll("0", () => digits[next++]!);
}

const withoutMs = (clock: string): string => clock.replace(/\.000$/, "");
const padded = (number: number): string => String(number).padStart(2, "0");

/** Converts a number of days into the date or time that its format shows. */
export function sheetTime(
    text: string,
    format: Exclude<NumberFormat, "number" | CodeFormat>,
    { isFrom1904, isFromCalc }: { isFrom1904: boolean; isFromCalc: boolean },
): string {
    const days = Number(text);
    if (format === "duration") {
        const ms = Math.round(Math.abs(days) * msInDay);
        const hours = Math.floor(ms / msInHour);
        return `${days < 0 ? "-" : ""}${padded(hours)}:${withoutMs(new Date(ms % msInHour).toISOString().slice(14, 23))}`;
    }
    const first = isFrom1904 ? dayOf1970.from1904 : dayOf1970.from1900;
    const shift = !isFrom1904 && !isFromCalc && days >= 0 && days < firstRightDay ? 1 : 0;
    const moment = new Date(Math.round((days + shift - first) * msInDay));
    if (Number.isNaN(moment.getTime()) || moment.getUTCFullYear() > 9999) {
        return text;
    }
    const [day, clock] = moment.toISOString().slice(0, 23).split("T") as [string, string];
    const time = withoutMs(clock);
    // A format may hide the day, but the value still has one.
    return format === "clock" && days < 1 ? time : format === "day" && time === "00:00:00" ? day : `${day} ${time}`;
}
