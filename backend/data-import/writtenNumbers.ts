const groups = "'\u2019\u00a0\u202f ";
const point = new RegExp(`^([-+]?)(\\d{1,3}(?:([,${groups}])\\d{3}(?:\\3\\d{3})*)?|\\d*)(?:\\.(\\d*))?(?:e([-+]?\\d+))?$`, "i");
const comma = new RegExp(`^([-+]?)(\\d{1,3}(?:([.${groups}])\\d{3}(?:\\3\\d{3})*)?|\\d*)(?:,(\\d*))?(?:e([-+]?\\d+))?$`, "i");

export interface WrittenNumber {
    isNegative: boolean;
    /** Without separators and without leading zeros: "1234". */
    whole: string;
    /** The digits after the decimal point: "50". */
    fraction: string;
    exponent?: string;
}

/** Reads "1,234.50", or "1.234,50" with a decimal comma. */
export function readNumber(text: string, decimalComma: boolean): WrittenNumber | undefined {
    const [found, sign, whole = "", , fraction = "", exponent] = (decimalComma ? comma : point).exec(text) ?? [];
    if (found === undefined || (whole === "" && fraction === "")) {
        return undefined;
    }
    return { isNegative: sign === "-", whole: whole.replaceAll(/\D/g, "").replace(/^0+(?=\d)/, "") || "0", fraction, exponent };
}
