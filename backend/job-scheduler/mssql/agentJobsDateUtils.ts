// The Agent stores dates, times and durations as whole numbers whose digits are read in pairs: 20270101 is a date, 130500 is five past one,
// 500 is five past midnight, and 260304 is a duration of 26 hours, 3 minutes and 4 seconds.

const two = (value: number): string => String(value).padStart(2, "0");

const split = (value: number): [number, number, number] => [Math.floor(value / 10_000), Math.floor(value / 100) % 100, value % 100];

/** "2027-01-01"; undefined for 0, which means never. */
export function readAgentDate(value: number): string | undefined {
    const [year, month, day] = split(value);
    return value === 0 ? undefined : `${String(year).padStart(4, "0")}-${two(month)}-${two(day)}`;
}

/** "00:05:00". */
export const readAgentTime = (value: number): string => split(value).map(two).join(":");

/** "2027-01-01T00:05:00", by the server's clock; undefined if the date means never. */
export function readAgentMoment(date: number, time: number): string | undefined {
    const day = readAgentDate(date);
    return day && `${day}T${readAgentTime(time)}`;
}

/** In seconds. Hours continue beyond 23, and beyond 99. */
export function readAgentDuration(value: number): number {
    const [hours, minutes, seconds] = split(value);
    return hours * 3600 + minutes * 60 + seconds;
}

/** The Agent's number for "2027-01-01"; undefined if the text isn't a date. */
export function writeAgentDate(text: string): number | undefined {
    const [, year, month, day] = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(text.trim())?.map(Number) ?? [];
    const date = new Date(Date.UTC(year!, month! - 1, day));
    const isThere = date.getUTCFullYear() === year && date.getUTCMonth() === month! - 1 && date.getUTCDate() === day;
    return isThere ? year * 10_000 + month! * 100 + day : undefined;
}

/** The Agent's number for "6:00", "23:30" or "23:59:59"; undefined if the text isn't a time. */
export function writeAgentTime(text: string): number | undefined {
    const [, hours, minutes, seconds = "0"] = /^(\d{1,2}):(\d\d)(?::(\d\d))?$/.exec(text.trim()) ?? [];
    const isThere = hours !== undefined && Number(hours) < 24 && Number(minutes) < 60 && Number(seconds) < 60;
    return isThere ? Number(hours) * 10_000 + Number(minutes) * 100 + Number(seconds) : undefined;
}
