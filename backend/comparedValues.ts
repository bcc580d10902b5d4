// What users type to compare a column with it, in results and in tables.
import { isNumber, isTime } from "./result-cache/sqliteTypeEncoding.ts";

/** A year, month, day, minute or second. There is no form for an hour alone. */
const stretch = /^(\d{4})(?:-(\d\d)(?:-(\d\d)(?:[ T](\d\d):(\d\d)(?::(\d\d))?)?)?)?$/;

/** The period that a written time stands for: everything that begins with it. `to` is exclusive. Undefined for exact times and invalid dates. */
export function writtenPeriod(text: string, kind: string): { from: Date; to: Date } | undefined {
    const given = [...(stretch.exec(text) ?? [])].slice(1).flatMap((part) => (part === undefined ? [] : Number(part)));
    const isDay = given.length >= 3;
    if (!given[0] || !["date", "timestamp", "instant"].includes(kind) || (kind === "date" && isDay)) {
        return undefined;
    }
    const time = (more: 0 | 1): Date => {
        const [y = 0, mo = 1, d = 1, h = 0, mi = 0, s = 0] = given.map((part, at) => part + (at === given.length - 1 ? more : 0));
        const written = new Date(0);
        written.setUTCFullYear(y, mo - 1, d);
        written.setUTCHours(h, mi, s);
        return written;
    };
    const from = time(0);
    return from.toISOString().startsWith(text.replace(" ", "T")) ? { from, to: time(1) } : undefined;
}

/** Without this, "< 1,5" and "< 01.02.2024" would find all rows, or none. */
export function checkComparable(kind: string, text: string): void {
    const isComparable = ["date", "timestamp", "instant"].includes(kind)
        ? isTime(text) && /^\s*(?:\d+-|[-+]?inf)/i.test(text)
        : kind === "time"
          ? isTime(text)
          : !["integer", "number"].includes(kind) || isNumber(text);
    if (!isComparable) {
        throw new Error(`"${text}" can't be compared with the values in this column. Write it in the same format.`);
    }
}
