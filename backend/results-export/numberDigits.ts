const number = /^-?(?:(0|[1-9]\d*)(?:\.(\d*))?|\.(\d+))(?:e[-+]?\d+)?$/i;

/** Whether a number that is kept in eight bytes, as spreadsheets and JavaScript do, still has all its digits. */
export function hasDoubleDigits(text: string): boolean {
    const [found, whole = "", part = "", onlyPart = ""] = number.exec(text) ?? [];
    if (found === undefined || !Number.isFinite(Number(text))) {
        return false;
    }
    const digits = (whole + part + onlyPart).replace(/^0+/, "").replace(/0+$/, "");
    return digits.length <= 15 && (digits === "" || Number(text) !== 0);
}
