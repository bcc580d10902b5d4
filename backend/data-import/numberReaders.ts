/*
 * Builds the readers for integer, decimal and float columns, which take a cell's text and return
 * either the number as text or a misfit that says why it can't be stored. Plain spellings pass a
 * quick check of their characters and are returned unchanged if they fit. Other texts go through
 * `numberIn`, which also accepts amounts, and are written anew. Values are handled as strings or
 * BigInt, except for integers short enough to be exact, so that floating point can't round them.
 */
import { misfit, type Misfit, type ValueReader } from "./valueReader.ts";
import { readAmount, readNumber, withoutNoise, type WrittenNumber } from "./writtenNumbers.ts";

/**
 * `integerReader` compares against this very object to choose a better message, so `whyNoNumber`
 * must return it and not an equal copy.
 */
const notANumber = misfit("Not a number");
const notWhole = misfit("Not a whole number");

const otherCurrency = misfit("An amount in one of several currencies");

/** Reads a number, or the number in an amount. Without its currency, it would mean something else if there are several. */
function numberIn(text: string, decimalComma: boolean, currency = ""): WrittenNumber | undefined {
    const number = readNumber(text, decimalComma);
    const amount = number ? undefined : readAmount(text);
    // If the amount has another currency, `number` is returned, which is undefined whenever an
    // amount was looked for.
    return amount && (amount.currency === "" || amount.currency === currency) ? readNumber(amount.number, decimalComma) : number;
}

const whyNoNumber = (text: string, currency = ""): Misfit =>
    [undefined, "", currency].includes(readAmount(text)?.currency) ? notANumber : otherCurrency;

/** Every number with up to 15 digits fits in 64 bits and is exact. */
const surelyExact = 15;

/** Whole numbers never have more digits than this in any engine. */
const longestInteger = 20;

/**
 * The sign counts towards the 15 characters. Leading zeros and "-0" are refused here, so that the
 * slower path rewrites them: "-0" becomes "0".
 */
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

export function integerReader(bits: number, isUnsigned: boolean, decimalComma: boolean, currency?: string): ValueReader {
    // With 8 bits, the range is -128 to 127, or 0 to 255 if unsigned.
    const most = isUnsigned ? 2n ** BigInt(bits) - 1n : 2n ** BigInt(bits - 1) - 1n;
    const least = isUnsigned ? 0n : -most - 1n;
    // For 64 bits these are rounded, which doesn't matter: they are only compared with plain
    // integers, which are far smaller.
    const [mostNumber, leastNumber] = [Number(most), Number(least)];
    const tooLarge = misfit(`More than ${most.toLocaleString("en")}, the column's maximum`);
    const tooSmall = misfit(`Less than ${least.toLocaleString("en")}, the column's minimum`);
    return (text) => {
        if (isPlainInteger(text)) {
            const value = Number(text);
            return value > mostNumber ? tooLarge : value < leastNumber ? tooSmall : text;
        }
        const number = numberIn(text, decimalComma, currency);
        if (!number) {
            const why = whyNoNumber(text, currency);
            return why === notANumber && /\d/.test(text) ? notWhole : why;
        }
        // "5.00" counts as whole, but "5.10" doesn't. An exponent is refused even if the value
        // would be whole, as in "1e3".
        if (number.exponent !== undefined || /[1-9]/.test(number.fraction)) {
            return notWhole;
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

/**
 * Moves the decimal point instead of calculating, so that no digit is lost. If the exponent is larger than any column allows, the number
 * stays as it is.
 */
function withoutExponent({ exponent = "0", ...number }: WrittenNumber): WrittenNumber {
    const shift = Number(exponent);
    if (Math.abs(shift) > 1000) {
        return { ...number, exponent };
    }
    const digits = number.whole + number.fraction;
    // The point's new position among the digits. "1.5e3" has the digits "15" and the point at 4,
    // so zeros are added at the end: "1500". "1.5e-3" has it at -2, so two zeros go in front:
    // "0015" becomes the fraction of 0.0015.
    const point = number.whole.length + shift;
    const all = digits.padStart(digits.length - Math.min(0, point), "0").padEnd(point, "0");
    const wholeDigits = Math.max(0, point);
    return { ...number, whole: all.slice(0, wholeDigits).replace(/^0+(?=\d)/, "") || "0", fraction: all.slice(wholeDigits) };
}

/** Whether the number has the spelling that all engines accept, and fits the column's digits. */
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
    // Without a point, `point` equals `length` and the fraction counts as -1 digits, which fits
    // even a scale of 0. ".5", "5." and "007" are refused, but "0.5" passes.
    return point > start && point !== length - 1 && !hasZero && point - start <= mostWhole && length - point - 1 <= mostFraction;
}

/** Without a scale, the decimal point may be anywhere among the digits. */
export function decimalReader(
    { precision = Infinity, scale }: { precision?: number; scale?: number },
    decimalComma: boolean,
    currency?: string,
): ValueReader {
    // A precision of 5 and a scale of 2 leave 3 digits before the point, so "1234.5" is too long.
    const mostWhole = precision - (scale ?? 0);
    const mostFraction = scale ?? Infinity;
    const tooManyDigits = misfit(`More than ${precision} digits`);
    const tooLong = misfit(`More than ${mostWhole} digits before the decimal point`);
    const tooExact = mostFraction === 0 ? notWhole : misfit(`More than ${mostFraction} digits after the decimal point`);
    const read: ValueReader = (text) => {
        // With a decimal comma, "1.234" is more than a thousand.
        if (!decimalComma && (scale !== undefined || text.length <= precision) && isPlainDecimal(text, mostWhole, mostFraction)) {
            return text;
        }
        let number = numberIn(text, decimalComma, currency);
        if (number?.exponent !== undefined) {
            number = withoutExponent(number);
        }
        if (!number) {
            return whyNoNumber(text, currency);
        }
        // A lone zero before the point takes no digit: 0.25 fits a precision and scale of 2, where
        // `mostWhole` is 0.
        if (number.exponent !== undefined || (number.whole.length > mostWhole && number.whole !== "0")) {
            return tooLong;
        }
        if (scale === undefined && number.whole.length + number.fraction.length > precision) {
            return tooManyDigits;
        }
        if (number.fraction.length <= mostFraction) {
            return withSign(number);
        }
        // Zeros at the end are dropped only if the fraction is too long. With a scale of 2, "1.50"
        // stays as it is and "1.500" becomes "1.5".
        const fraction = number.fraction.replace(/0+$/, "");
        if (fraction.length <= mostFraction) {
            return withSign({ ...number, fraction });
        }
        const exact = withSign(number);
        const meant = withoutNoise(exact);
        // `withSign` writes a point, so a decimal comma must be restored before the text is read
        // again. If `withoutNoise` changes nothing, the digits are real and the value is refused,
        // which also ends the recursion.
        return meant === exact ? tooExact : read(decimalComma ? meant.replace(".", ",") : meant);
    };
    return read;
}

const noNumbers = new Map(
    Object.entries({ nan: "NaN", inf: "Infinity", infinity: "Infinity", "-inf": "-Infinity", "-infinity": "-Infinity" }),
);

export function floatReader(decimalComma: boolean, currency?: string): ValueReader {
    return (text) => {
        // Without limits on the digits, only the spelling is checked.
        if (!decimalComma && isPlainDecimal(text, Infinity, Infinity)) {
            return text;
        }
        const number = numberIn(text, decimalComma, currency);
        return number ? withSign(number) : (noNumbers.get(text.toLowerCase()) ?? whyNoNumber(text, currency));
    };
}
