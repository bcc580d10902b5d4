const number = /^-?(?:(0|[1-9]\d*)(?:\.(\d*))?|\.(\d+))(?:e[-+]?\d+)?$/i;

/** Most numbers are so, which is seen at once. */
const short = /^-?(?:0|[1-9]\d{0,9})(?:\.\d{1,5})?$/;

/** Whether a number that is kept in eight bytes, as spreadsheets and JavaScript do, still has all its digits. */
export function hasDoubleDigits(text: string): boolean {
    if (short.test(text)) {
        return true;
    }
    const [found, whole = "", part = "", onlyPart = ""] = number.exec(text) ?? [];
    if (found === undefined || !Number.isFinite(Number(text))) {
        return false;
    }
    const digits = (whole + part + onlyPart).replace(/^0+/, "").replace(/0+$/, "");
    return digits.length <= 15 && (digits === "" || Number(text) !== 0);
}
