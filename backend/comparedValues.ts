// What users type to compare a column with it, in results and in tables.
import { mayBeThousands } from "./data-import/writtenNumbers.ts";
import { isNumber, isTime } from "./result-cache/sqliteTypeEncoding.ts";
import { typedDate } from "./typedDate.ts";

interface Period {
    from: Date;
    /** Exclusive. */
    to: Date;
}

const hasDay = (kind: string): boolean => ["date", "timestamp", "instant"].includes(kind);

/** Writes 2024/6/5 9:05 as 2024-06-05 09:05. A date has no time of day, even if it was copied with 00:00:00. */
function plainTime(kind: string, typed: string): string {
    if (!hasDay(kind)) {
        return kind === "time" ? typed.replace(/^\s*(?=\d:)/, "0") : typed;
    }
    const text = typed
        .trim()
        .replace(/^(\d{4})(\d\d)(\d\d)(?=$|[ T])/, "$1-$2-$3")
        .replace(/^(\d{4})\/(\d\d?)\/(?=\d)/, "$1-$2-")
        .replaceAll(/(?<=^\d{4}-(?:\d\d?-)?|\d[ T])(?=\d(?!\d))/g, "0");
    return kind === "date" ? text.replace(/[ T]00:00(?::00(?:\.0+)?)?Z?$/, "") : text;
}

/** A year, month, day, hour, minute or second. */
const stretch = /^(\d{4})(?:-(\d\d)(?:-(\d\d)(?:[ T](\d\d)(?::(\d\d)(?::(\d\d))?)?)?)?)?$/;

/**
 * The period that a written time stands for: everything that begins with it. A time of day is on the first day of 1970. Undefined for exact
 * times and invalid dates.
 */
function writtenPeriod(typed: string, kind: string): Period | undefined {
    const text = kind === "time" ? `1970-01-01 ${typed}` : typed;
    const given = [...(stretch.exec(text) ?? [])].slice(1).flatMap((part) => (part === undefined ? [] : Number(part)));
    const isDay = given.length >= 3;
    if (!given[0] || !(hasDay(kind) || kind === "time") || (kind === "date" && isDay)) {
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

const truths: Partial<Record<string, string>> = {
    true: "true",
    t: "true",
    yes: "true",
    on: "true",
    1: "true",
    false: "false",
    f: "false",
    no: "false",
    off: "false",
    0: "false",
};

/** MySQL and SQLite store truth values as numbers. */
const numbers: Partial<Record<string, string>> = { true: "1", false: "0" };

/** Month and day can be 0 in MySQL. */
function isRealTime(text: string): boolean {
    const [found, year, month, day, hour] = /^\s*(\d{4,})-(\d\d)-(\d\d)(?:[ T](\d\d))?/.exec(text) ?? [];
    const lastDay = new Date(Date.UTC(2000 + (Number(year) % 400), Number(month), 0)).getUTCDate();
    return !found || (Number(month) <= 12 && Number(day) <= lastDay && Number(hour ?? 0) <= 24);
}

function isComparable(kind: string, text: string): boolean {
    switch (kind) {
        case "date":
        case "timestamp":
        case "instant":
            return isTime(text) && /^\s*(?:\d+-|[-+]?inf)/i.test(text) && isRealTime(text) && !(kind === "date" && text.includes(":"));
        case "time":
            return isTime(text);
        case "integer":
            return isNumber(text) && !mayBeThousands(text);
        case "number":
            return isNumber(text);
        case "boolean":
            return text in truths;
        case "money":
            return /\d/.test(text);
        default:
            return true;
    }
}

/** SQLite compares texts with texts, and sorts them after all numbers. So `< 1,5` and `> 01.02.2024` would find all rows there. */
const isMisread = (kind: string, text: string): boolean =>
    hasDay(kind)
        ? !/^\s*\d{4}/.test(text)
        : kind === "time"
          ? !isTime(text)
          : (kind === "integer" || kind === "number") && /^\s*[-+]?[\d.]*,\d/.test(text);

/**
 * Reads what a user typed to compare a column with it. Throws an error for anything in another format, since the filter would find all rows or
 * none. In SQLite, a column may contain any text, so callers search for what was typed as well. Earlier and later dates can only be found in
 * the format in which they are stored.
 */
export function comparedValue(kind: string, typed: string, isEqual: boolean, holdsAnyText = false): { text: string; period?: Period } {
    const dayFirst = typedDate(undefined, kind, typed);
    const date = holdsAnyText && !isEqual ? dayFirst : plainTime(kind, dayFirst);
    const word = date.trim().toLowerCase();
    const text = (kind === "boolean" ? truths[word] : kind === "integer" || kind === "number" ? numbers[word] : undefined) ?? date;
    const period = writtenPeriod(text.trim(), kind);
    if (!period && (holdsAnyText ? !isEqual && isMisread(kind, text) : !isComparable(kind, text))) {
        throw new Error(`"${text.slice(0, 40)}" can't be compared with the values in this column. Write it in the same format.`);
    }
    return { text, ...(period && { period }) };
}
