import type { EngineId } from "../../language/engines.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";

const number = /^-?(?:(0|[1-9]\d*)(?:\.(\d*))?|\.(\d+))(?:e[-+]?\d+)?$/i;

/** Most numbers have this form, which is quick to check. */
const short = /^-?(?:0|[1-9]\d{0,9})(?:\.\d{1,5})?$/;

/** Whether a number keeps all its digits as a double, which spreadsheets and JavaScript use. */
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

/** The significant digits and the position of the decimal point, whatever notation the number uses. */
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

/** Whether a number stays the same if it is read as a double and written again. */
export const outlivesDouble = (text: string): boolean =>
    hasDoubleDigits(text) || (number.test(text) && digitsOf(text) === digitsOf(String(Number(text))));

const doubleType = /^(?:float|double|real|binary_(?:float|double))\b/i;

/** SQLite stores numbers as integers or doubles, whatever the column's type says. */
const isDouble = (engine: EngineId, { type }: ResultColumn, text: string): boolean =>
    engine === "sqlite" ? /[.e]/i.test(text) : doubleType.test(type);

/**
 * Whether a sheet can store the value as a number. Sheets show 15 digits, so longer numbers would change. Values from a column of doubles
 * never had more precision than that, so they are always stored as numbers.
 */
export const isSheetNumber = (engine: EngineId, column: ResultColumn, text: string): boolean =>
    hasDoubleDigits(text) || (isDouble(engine, column, text) && outlivesDouble(text));
