import type { Cell } from "../sessions/engineSession.ts";
import type { ValueColumn } from "./tableExplorerProvider.ts";

const digitsOf = (text: string): string => text.replace(/^\s*(?:0x|\\x)/i, "").replaceAll(/\s/g, "");

/** What to search for in bytes that are shown as hexadecimal digits. */
export function searchedDigits(text: string): string {
    const digits = digitsOf(text);
    return /[^\da-f]/i.test(digits) ? text : digits;
}

const wholeNumbers = /^(?:tiny|small|medium|big)?int(?:eger)?\b/i;

/** Converts a text from the window, which shows bytes as hexadecimal digits, to a value. */
export function columnValue({ type, kind, storage }: ValueColumn, text: string): NonNullable<Cell> {
    const isBinary = storage === undefined ? kind === "binary" || kind === "spatial" : storage === "blob";
    if (!isBinary) {
        // MySQL stores truth values in this type.
        if (type.startsWith("tinyint") && /^(?:true|false)$/i.test(text)) {
            return /^t/i.test(text) ? "1" : "0";
        }
        // Some servers refuse 5.00 for a whole number. 5.000 may be meant as five thousand.
        return wholeNumbers.test(type) ? text.replace(/(?<=\d)\.(?!000\s*$)0*\s*$/, "") : text;
    }
    const digits = digitsOf(text);
    if (digits.length % 2 > 0 || /[^\da-f]/i.test(digits)) {
        throw new Error(`"${text.slice(0, 40)}" isn't a binary value. Write its bytes as pairs of hexadecimal digits.`);
    }
    return Buffer.from(digits, "hex");
}
