const groups = "'\u2019\u00a0\u202f ";
/** As in "12,34,567.50". Without a fraction, it may be a list. */
const indian = "\\d{1,2}(?:,\\d\\d)+,\\d{3}(?=\\.\\d)";
const point = new RegExp(`^([-+]?)(\\d{1,3}(?:([,${groups}])\\d{3}(?:\\3\\d{3})*)?|${indian}|\\d*)(?:\\.(\\d*))?(?:e([-+]?\\d+))?$`, "i");
const comma = new RegExp(`^([-+]?)(\\d{1,3}(?:([.${groups}])\\d{3}(?:\\3\\d{3})*)?|\\d*)(?:,(\\d*))?(?:e([-+]?\\d+))?$`, "i");

export interface WrittenNumber {
    isNegative: boolean;
    /** Without separators and without leading zeros: "1234". */
    whole: string;
    /** The digits after the decimal point: "50". */
    fraction: string;
    exponent?: string;
}

/** Some people write a thousand as 1.000. */
export const mayBeThousands = (text: string): boolean => /^\s*[-+]?[1-9]\d{0,2}(?:\.\d{3})+\s*$/.test(text);

/** Reads "1,234.50", or "1.234,50" with a decimal comma. */
export function readNumber(text: string, decimalComma: boolean): WrittenNumber | undefined {
    const [found, sign, whole = "", , fraction = "", exponent] = (decimalComma ? comma : point).exec(text) ?? [];
    if (found === undefined || (whole === "" && fraction === "")) {
        return undefined;
    }
    return { isNegative: sign === "-", whole: whole.replaceAll(/\D/g, "").replace(/^0+(?=\d)/, "") || "0", fraction, exponent };
}

const currency = "[A-Z]{0,3}\\p{Sc}|EUR|USD|GBP|CHF|SEK|NOK|DKK|PLN|CZK|kr|zł|Kč";
const amount = new RegExp(
    `^([-+\u2212(]?) ?(${currency})? ?([-\u2212(]?)(\\d[\\d.,${groups}]*?) {0,2}(${currency})?\\.? ?([-\u2212)]?)$`,
    "u",
);

/** Spreadsheets write "$ -" for nothing in columns for accounting. */
const zeroAmount = new RegExp(`^(?:(${currency}) *-|- *(${currency}))$`, "u");

/** Reads the number in an amount such as "12,50 €", "$(12.50)" or "12.50-", which spreadsheets and accounting programs write. */
export function readAmount(text: string): { number: string; currency: string } | undefined {
    const [found, first = "", before = "", second = "", number = "", after = "", last = ""] = amount.exec(text) ?? [];
    const [zero, ...zeroCurrency] = zeroAmount.exec(text) ?? [];
    if (zero !== undefined) {
        return { number: "0", currency: zeroCurrency.find((sign) => sign !== undefined)! };
    }
    const signs = [first, second, last].filter((sign) => sign !== "").join("");
    if (found === undefined || !/^(?:\(\)|[-+\u2212]?)$/.test(signs)) {
        return undefined;
    }
    // EUR123 and 123- are more often codes.
    const isCode = /[A-Z]{3}\d+\b(?![.,])|^\d+[A-Z]{3}$/.test(text) || (last !== "" && before + after === "" && !/[.,]/.test(number));
    if (isCode) {
        return undefined;
    }
    return { number: (signs === "" || signs === "+" ? "" : "-") + number, currency: before || after };
}

/** The most digits that a floating point number needs, and the number of digits that are sure to be right. */
const mostFloatDigits = 17;
const sureFloatDigits = 15;
/** By how many characters a text must become shorter. Most fractions, such as a third, stay long. */
const clearlyShorter = 5;

/** After a calculation, programs write 59.97 as 59.970000000000006. Returns the number that was meant, or the text as it is. */
export function withoutNoise(text: string): string {
    const digits = text.replaceAll(/^-?0*\.?0*|\D/g, "").length;
    const number = Number(text);
    if (digits <= sureFloatDigits || digits > mostFloatDigits || String(number) !== text) {
        return text;
    }
    const short = String(Number(number.toPrecision(sureFloatDigits)));
    return short.length + clearlyShorter <= text.length ? short : text;
}
