import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { numberKey, shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell } from "../sessions/engineSession.ts";
import type { CompareOptions } from "./compareTypes.ts";
import { commonForm, keyTextOf, withoutEndBlanks, type ValueForm } from "./valueForm.ts";

type Same = (one: string, other: string) => boolean;

const hasFixedLength = (type: CanonicalType): boolean => type.kind === "text" && type.isFixed === true;

/** JavaScript converts an empty text to 0, and "0x10" to 16. */
const plainNumber = /^\s*[-+]?\.?\d[\d.]*(?:e[-+]?\d+)?\s*$/i;

/** A 32-bit number is written with more digits than it has if the other column has 64 bits. */
function sameNumber(one: CanonicalType, other: CanonicalType): Same {
    const floats = [one, other].filter((type) => type.kind === "float");
    const round = floats.some(({ bits }) => bits === 32) ? Math.fround : Number;
    const keyText = keyTextOf("number", false);
    const isSameFloat: Same = (first, second) =>
        plainNumber.test(first) && plainNumber.test(second) && round(Number(first)) === round(Number(second));
    return (first, second) => (floats.length > 0 && isSameFloat(first, second)) || keyText(first) === keyText(second);
}

const moment = /^(?:(\d{4,})-(\d\d)-(\d\d))?[ T]?(?:(-?)(\d+):(\d\d)(?::(\d\d)(\.\d+)?)?)?\s*(?:Z|([-+])(\d\d):?(\d\d)?)?$/;

/** Returns the whole seconds and the fraction, or undefined if the text isn't a time. */
function readMoment(text: string): { seconds: number; rest: number } | undefined {
    const found = moment.exec(text.trim());
    if (!found || text === "") {
        return undefined;
    }
    const [, year, month, day, sign, hours = "0", minutes = "0", seconds = "0", rest = "0", ahead, zoneHours, zoneMinutes = "0"] = found;
    const date = year === undefined ? 0 : new Date(0).setUTCFullYear(Number(year), Number(month) - 1, Number(day)) / 1000;
    const clock = Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);
    const zone = zoneHours === undefined ? 0 : (Number(zoneHours) * 3600 + Number(zoneMinutes) * 60) * (ahead === "-" ? -1 : 1);
    return { seconds: date + (sign === "-" ? -clock : clock) - zone, rest: sign === "-" ? -Number(rest) : Number(rest) };
}

const digitsOf = (type: CanonicalType): number =>
    type.kind === "date" ? 0 : type.kind === "time" || type.kind === "timestamp" ? (type.digits ?? 9) : 9;

/** The number of fractional digits of a second that both columns have. */
const commonDigits = (one: CanonicalType, other: CanonicalType): number => Math.min(digitsOf(one), digitsOf(other));

/** Servers either truncate or round digits that don't fit, so both results count as equal. */
function sameTime(digits: number): Same {
    const unit = 10 ** -digits;
    const keyText = keyTextOf("time", false);
    return (first, second) => {
        if (keyText(first) === keyText(second)) {
            return true;
        }
        const [one, other] = [readMoment(first), readMoment(second)];
        const hasMoreDigits = [first, second].some((text) => new RegExp(`\\.\\d{${digits}}\\d*[1-9]`).test(text));
        return (
            one !== undefined
            && other !== undefined
            && hasMoreDigits
            // Allows for rounding errors in the sums.
            && Math.abs(one.seconds - other.seconds + (one.rest - other.rest)) < unit - 1e-10
        );
    };
}

const withSortedNames = (_: string, value: unknown): unknown =>
    typeof value === "object" && value !== null && !Array.isArray(value)
        ? Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1)))
        : value;

/** Returns one spelling for each value: names sorted, no white space, and numbers with all their digits. */
function plainJson(text: string): string {
    const quoted = text.replaceAll(/"[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]*/g, (part) =>
        part.startsWith('"') ? part : `"\\u0000${numberKey(part)}"`,
    );
    try {
        return JSON.stringify(JSON.parse(quoted), withSortedNames);
    } catch {
        return text;
    }
}

function sameText({ ignoresCase, ignoresBlanks }: CompareOptions, isFilledUp: boolean): Same {
    const plain = (text: string): string => {
        const trimmed = ignoresBlanks || isFilledUp ? withoutEndBlanks(text) : text;
        return ignoresCase ? trimmed.toLowerCase() : trimmed;
    };
    return (one, other) => plain(one) === plain(other);
}

function sameIn(form: ValueForm, one: CanonicalType, other: CanonicalType, options: CompareOptions): Same {
    switch (form) {
        case "number":
            // Engines without a boolean type store booleans as numbers.
            return options.numbersByValue || one.kind !== other.kind ? sameNumber(one, other) : () => false;
        case "time":
            return sameTime(options.timesToCommonDigits ? commonDigits(one, other) : 9);
        case "json":
            return (first, second) => plainJson(first) === plainJson(second);
        case "text":
            return sameText(options, hasFixedLength(one) || hasFixedLength(other));
        default: {
            const keyText = keyTextOf(form, false);
            return (first, second) => keyText(first) === keyText(second);
        }
    }
}

/** Returns a function that checks whether two differently written values mean the same. */
export function sameValue(one: CanonicalType, other: CanonicalType, options: CompareOptions): (one: Cell, other: Cell) => boolean {
    const same = sameIn(commonForm(one, other), one, other, options);
    return (first, second) => {
        if (first === null || second === null) {
            return options.emptyIsNull && (first ?? second ?? "").length === 0;
        }
        // As texts, large values would take twice the memory.
        return first instanceof Uint8Array && second instanceof Uint8Array
            ? Buffer.compare(first, second) === 0
            : same(shownText(first)!, shownText(second)!);
    };
}
