import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { FileColumn } from "./importTypes.ts";
import { readNumber, type WrittenNumber } from "./writtenNumbers.ts";
import { plainTime, readTime } from "./writtenTimes.ts";

/** Makes a file's text a value in the spelling of `ImportRows`, or says why it is none: then the answer is an object. */
export type ValueReader = (text: string) => string | Misfit;

export interface Misfit {
    why: string;
}

const misfit = (why: string): Misfit => ({ why });
const notANumber = misfit("Not a number");
const notWhole = misfit("Not a whole number");
const notTrueOrFalse = misfit("Neither true nor false");
const notADay = misfit("Not a date");
const notATime = misfit("Not a time");
const notAMoment = misfit("Not a date with a time");
const notAUuid = misfit("Not a UUID");
const notJson = misfit("Not JSON");
const notBytes = misfit("Not bytes: they are written in pairs of the digits 0 to 9 and a to f");
const hasClock = misfit("Has a time of day, which a date can't hold");
const hasZone = misfit("Has a time zone, which the column can't hold");
const hasNoZone = misfit("Has no time zone");

/** No number of 15 digits leaves the range of 64 bits, and all of them count exactly. */
const surelyExact = 15;

/** No column of whole numbers has more digits. */
const longestInteger = 20;

function isPlainInteger(text: string): boolean {
    const { length } = text;
    const start = text.charCodeAt(0) === 45 ? 1 : 0;
    if (length === start || length > surelyExact || (text.charCodeAt(start) === 48 && length > 1)) {
        return false;
    }
    for (let at = start; at < length; at++) {
        const code = text.charCodeAt(at);
        if (code < 48 || code > 57) {
            return false;
        }
    }
    return true;
}

function integerReader(bits: number, isUnsigned: boolean, decimalComma: boolean): ValueReader {
    const most = isUnsigned ? 2n ** BigInt(bits) - 1n : 2n ** BigInt(bits - 1) - 1n;
    const least = isUnsigned ? 0n : -most - 1n;
    const [mostNumber, leastNumber] = [Number(most), Number(least)];
    const tooLarge = misfit(`More than ${most.toLocaleString("en")}, the most that the column holds`);
    const tooSmall = misfit(`Less than ${least.toLocaleString("en")}, the least that the column holds`);
    return (text) => {
        if (isPlainInteger(text)) {
            const value = Number(text);
            return value > mostNumber ? tooLarge : value < leastNumber ? tooSmall : text;
        }
        const number = readNumber(text, decimalComma);
        if (!number || number.exponent !== undefined || /[1-9]/.test(number.fraction)) {
            return number ? notWhole : /\d/.test(text) ? notWhole : notANumber;
        }
        if (number.whole.length > longestInteger) {
            return number.isNegative ? tooSmall : tooLarge;
        }
        const value = BigInt(number.whole) * (number.isNegative ? -1n : 1n);
        return value > most ? tooLarge : value < least ? tooSmall : value.toString();
    };
}

const withSign = ({ isNegative, whole, fraction, exponent }: WrittenNumber): string =>
    `${isNegative ? "-" : ""}${whole}${fraction === "" ? "" : `.${fraction}`}${exponent === undefined ? "" : `e${exponent}`}`;

/** Moves the decimal sign, so that nothing is lost. A number whose exponent is beyond any column's digits stays as it is. */
function withoutExponent({ exponent = "0", ...number }: WrittenNumber): WrittenNumber {
    const shift = Number(exponent);
    if (Math.abs(shift) > 1000) {
        return { ...number, exponent };
    }
    const digits = number.whole + number.fraction;
    const point = number.whole.length + shift;
    const all = digits.padStart(digits.length - Math.min(0, point), "0").padEnd(point, "0");
    const wholeDigits = Math.max(0, point);
    return { ...number, whole: all.slice(0, wholeDigits).replace(/^0+(?=\d)/, "") || "0", fraction: all.slice(wholeDigits) };
}

/** Whether it is written as all engines take it, within the column's digits. */
function isPlainDecimal(text: string, mostWhole: number, mostFraction: number): boolean {
    const { length } = text;
    const start = text.charCodeAt(0) === 45 ? 1 : 0;
    let point = length;
    for (let at = start; at < length; at++) {
        const code = text.charCodeAt(at);
        if (code === 46 && point === length) {
            point = at;
        } else if (code < 48 || code > 57) {
            return false;
        }
    }
    const hasZero = text.charCodeAt(start) === 48 && point > start + 1;
    return point > start && point !== length - 1 && !hasZero && point - start <= mostWhole && length - point - 1 <= mostFraction;
}

function decimalReader({ precision, scale }: { precision?: number; scale?: number }, decimalComma: boolean): ValueReader {
    const mostWhole = precision === undefined ? Infinity : precision - (scale ?? 0);
    const mostFraction = scale ?? (precision === undefined ? Infinity : 0);
    const tooLong = misfit(`More than ${mostWhole} digits before the decimal sign`);
    const tooExact = mostFraction === 0 ? notWhole : misfit(`More than ${mostFraction} digits behind the decimal sign`);
    return (text) => {
        // With a decimal comma "1.234" is more than a thousand.
        if (!decimalComma && isPlainDecimal(text, mostWhole, mostFraction)) {
            return text;
        }
        let number = readNumber(text, decimalComma);
        if (number?.exponent !== undefined) {
            number = withoutExponent(number);
        }
        if (!number) {
            return notANumber;
        }
        if (number.exponent !== undefined || (number.whole.length > mostWhole && number.whole !== "0")) {
            return tooLong;
        }
        if (number.fraction.length <= mostFraction) {
            return withSign(number);
        }
        const fraction = number.fraction.replace(/0+$/, "");
        return fraction.length > mostFraction ? tooExact : withSign({ ...number, fraction });
    };
}

const noNumbers = new Map(
    Object.entries({ nan: "NaN", inf: "Infinity", infinity: "Infinity", "-inf": "-Infinity", "-infinity": "-Infinity" }),
);

function floatReader(decimalComma: boolean): ValueReader {
    return (text) => {
        if (!decimalComma && isPlainDecimal(text, Infinity, Infinity)) {
            return text;
        }
        const number = readNumber(text, decimalComma);
        return number ? withSign(number) : (noNumbers.get(text.toLowerCase()) ?? notANumber);
    };
}

const truths = new Map(
    Object.entries({
        true: "true",
        t: "true",
        yes: "true",
        y: "true",
        on: "true",
        1: "true",
        false: "false",
        f: "false",
        no: "false",
        n: "false",
        off: "false",
        0: "false",
    }),
);

/** A fraction of a second is never cut: undefined when the column can't hold it all. */
function clockWithin(clock: string, digits: number): string | undefined {
    const [seconds, fraction = ""] = clock.split(".") as [string, string?];
    if (/[1-9]/.test(fraction.slice(digits))) {
        return undefined;
    }
    const kept = fraction.slice(0, digits);
    return kept === "" ? seconds : `${seconds}.${kept}`;
}

function momentReader(
    type: { kind: "time" | "timestamp"; digits?: number; hasZone?: boolean },
    dayFirst: boolean | undefined,
): ValueReader {
    const { kind, digits = 9 } = type;
    const isMoment = kind === "timestamp";
    const wrong = isMoment ? notAMoment : notATime;
    const tooExact = misfit(
        digits === 0 ? "Has parts of a second, which the column can't hold" : `More than ${digits} digits behind the seconds`,
    );
    return (text) => {
        if (isMoment && !type.hasZone) {
            const length = plainTime(text, 0, text.length);
            if (length > 0) {
                return length === 19 ? text : `${text} 00:00:00`;
            }
        }
        const time = readTime(text, dayFirst);
        if (!time || isMoment !== (time.date !== undefined)) {
            return wrong;
        }
        const clock = clockWithin(time.clock ?? "00:00:00", digits);
        if (clock === undefined) {
            return tooExact;
        }
        if (type.hasZone && time.zone === undefined) {
            return hasNoZone;
        }
        // Without its zone another time would be meant, but for the one that the world shares.
        if (!type.hasZone && time.zone !== undefined && time.zone !== "+00:00") {
            return hasZone;
        }
        return `${isMoment ? `${time.date} ` : ""}${clock}${type.hasZone ? time.zone : ""}`;
    };
}

function dayReader(dayFirst: boolean | undefined): ValueReader {
    return (text) => {
        if (plainTime(text, 0, text.length) === 10) {
            return text;
        }
        const time = readTime(text, dayFirst);
        return time?.date === undefined
            ? notADay
            : time.clock !== undefined && !/^00:00:00(?:\.0+)?$/.test(time.clock)
              ? hasClock
              : time.date;
    };
}

export const uuid = /^\{?([\da-f]{8})-?([\da-f]{4})-?([\da-f]{4})-?([\da-f]{4})-?([\da-f]{12})\}?$/i;

function isJson(text: string): boolean {
    try {
        JSON.parse(text);
        return true;
    } catch {
        return false;
    }
}

/** How long a text is in characters, which its column counts. */
const characters = (text: string): number => (/[\ud800-\udbff]/.test(text) ? [...text].length : text.length);

const asItIs: ValueReader = (text) => text;

/** Texts of every type but text come without blanks around them. */
export function createValueReader({ type, dayFirst }: Pick<FileColumn, "type" | "dayFirst">, decimalComma: boolean): ValueReader {
    switch (type.kind) {
        case "boolean":
            return (text) => truths.get(text.toLowerCase()) ?? notTrueOrFalse;
        case "integer":
            return integerReader(type.bits, type.unsigned === true, decimalComma);
        case "decimal":
            return decimalReader(type, decimalComma);
        case "float":
            return floatReader(decimalComma);
        case "text": {
            const { length = Infinity } = type;
            const tooLong = misfit(`Longer than ${length} characters`);
            return (text) => (text.length > length && characters(text) > length ? tooLong : text);
        }
        case "date":
            return dayReader(dayFirst);
        case "time":
        case "timestamp":
            return momentReader(type, dayFirst);
        case "uuid":
            return (text) => (uuid.test(text) ? text.replace(uuid, "$1-$2-$3-$4-$5").toLowerCase() : notAUuid);
        case "json":
            return (text) => (isJson(text) ? text : notJson);
        case "binary": {
            const { length = Infinity } = type;
            const tooLong = misfit(`More than ${length} bytes`);
            return (text) => {
                const digits = text.replace(/^(?:0x|\\x)/i, "");
                return digits.length % 2 === 1 || /[^\da-f]/i.test(digits)
                    ? notBytes
                    : digits.length / 2 > length
                      ? tooLong
                      : digits.toLowerCase();
            };
        }
        case "enum": {
            const values = new Set(type.values);
            const notOne = misfit(`None of ${type.values.slice(0, 5).join(", ")}${type.values.length > 5 ? "…" : ""}`);
            return (text) => (values.has(text) ? text : notOne);
        }
        case "interval":
        case "xml":
        case "spatial":
        case "other":
            return asItIs;
    }
}

/** Whether the type has an empty text, so that an empty value needn't be NULL. */
export const hasEmptyText = ({ kind }: CanonicalType): boolean => kind === "text" || kind === "other";
