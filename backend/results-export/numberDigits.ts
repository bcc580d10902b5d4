import type { EngineId } from "../../language/engines.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";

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

/** The digits that count and the place of the point, whichever way the number is written. */
function digitsOf(text: string): string | undefined {
    const [found, whole = "", part = "", onlyPart = ""] = number.exec(text) ?? [];
    if (found === undefined) {
        return undefined;
    }
    const digits = whole + part + onlyPart;
    const counting = digits.replace(/^0+/, "");
    const exponent = Number(/e(.+)$/i.exec(text)?.[1] ?? 0);
    return `${counting.replace(/0+$/, "")} ${whole.length + exponent - (digits.length - counting.length)}`;
}

/** Whether who reads a number into eight bytes and writes it again has the same one. */
export const outlivesDouble = (text: string): boolean =>
    hasDoubleDigits(text) || (number.test(text) && digitsOf(text) === digitsOf(String(Number(text))));

const doubleType = /^(?:float|double|real|binary_(?:float|double))\b/i;

/** SQLite's numbers are whole ones or doubles, whatever the column's type says. */
const isDouble = (engine: EngineId, { type }: ResultColumn, text: string): boolean =>
    engine === "sqlite" ? /[.e]/i.test(text) : doubleType.test(type);

/**
 * Whether a sheet can have the value as a number, and count with it. It shows 15 digits, so longer numbers would be others there;
 * but a column of doubles never had more than what the sheet keeps.
 */
export const isSheetNumber = (engine: EngineId, column: ResultColumn, text: string): boolean =>
    hasDoubleDigits(text) || (isDouble(engine, column, text) && outlivesDouble(text));
