// Converts Oracle's values to exact text, from their bytes on the wire or from the driver's objects.

const two = (value: number): string => String(value).padStart(2, "0");

function offsetText(minutes: number): string {
    const distance = Math.abs(minutes);
    return `${minutes < 0 ? "-" : "+"}${two(Math.floor(distance / 60))}:${two(distance % 60)}`;
}

/**
 * DATE has 7 bytes; TIMESTAMP has 11 unless its fraction is 0. With a time zone it has 13 and is stored in UTC; if the zone is a region,
 * only its number is sent, so the time is shown in UTC. `databaseZone` is the time zone of a TIMESTAMP WITH LOCAL TIME ZONE: minutes, or
 * the name of a region.
 */
export function oracleTimeText(bytes: Buffer, databaseZone?: number | string): string {
    const [century = 0, year = 0, month = 1, day = 1, hour = 1, minute = 1, second = 1] = bytes;
    const isRegion = (bytes[11]! & 0x80) > 0;
    const zone = bytes.length === 13 && !isRegion ? (bytes[11]! - 20) * 60 + bytes[12]! - 60 : 0;
    const time = new Date(0);
    time.setUTCFullYear((century - 100) * 100 + year - 100, month - 1, day);
    time.setUTCHours(hour - 1, minute - 1 + zone, second - 1);
    const years = time.getUTCFullYear();
    const date = `${years < 0 ? "-" : ""}${String(Math.abs(years)).padStart(4, "0")}-${two(time.getUTCMonth() + 1)}-${two(time.getUTCDate())}`;
    const clock = `${two(time.getUTCHours())}:${two(time.getUTCMinutes())}:${two(time.getUTCSeconds())}`;
    const nanoseconds = bytes.length > 7 ? String(bytes.readUInt32BE(7)).padStart(9, "0").replace(/0+$/, "") : "";
    const fraction = nanoseconds && `.${nanoseconds}`;
    let suffix = bytes.length === 13 ? ` ${offsetText(zone)}` : "";
    if (databaseZone !== undefined) {
        suffix = ` ${typeof databaseZone === "number" ? offsetText(databaseZone) : databaseZone}`;
    }
    return `${date} ${clock}${fraction}${suffix}`;
}

/** The driver writes 0.5 as ".5". */
export const oracleNumberText = (text: string): string => text.replace(/^(-?)\./, "$10.");

/** A number in JSON, which would be rounded as a JavaScript number. */
export class ExactNumber {
    readonly text: string;
    constructor(text: string) {
        this.text = oracleNumberText(text);
    }
}

/** Formats a decoded JSON value. Times become strings, and bytes strings of hexadecimal digits. */
export function jsonText(value: unknown): string {
    if (value instanceof ExactNumber) {
        return value.text;
    }
    if (value instanceof Uint8Array) {
        return `"${Buffer.from(value).toString("hex")}"`;
    }
    if (Array.isArray(value)) {
        return `[${value.map(jsonText).join(",")}]`;
    }
    if (typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype) {
        return `{${Object.entries(value)
            .map(([name, inner]) => `${JSON.stringify(name)}:${jsonText(inner)}`)
            .join(",")}}`;
    }
    return JSON.stringify(value) ?? "null";
}

export interface YearsAndMonths {
    years: number;
    months: number;
}
export interface DaysAndTime {
    days: number;
    hours: number;
    minutes: number;
    seconds: number;
    /** In nanoseconds. */
    fseconds: number;
}

/** All parts of an interval have the same sign. */
const signOf = (...parts: number[]): string => (parts.some((part) => part < 0) ? "-" : "+");

export const yearsText = ({ years, months }: YearsAndMonths): string =>
    `${signOf(years, months)}${two(Math.abs(years))}-${two(Math.abs(months))}`;

export function daysText({ days, hours, minutes, seconds, fseconds }: DaysAndTime): string {
    const clock = [hours, minutes, seconds].map((part) => two(Math.abs(part))).join(":");
    const fraction = String(Math.abs(fseconds)).padStart(9, "0").replace(/0+$/, "");
    return `${signOf(days, hours, minutes, seconds, fseconds)}${two(Math.abs(days))} ${clock}${fraction && `.${fraction}`}`;
}
