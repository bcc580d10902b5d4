import type { Cell } from "../sessions/engineSession.ts";
import type { ValueColumn } from "./tableExplorerProvider.ts";

const digitsOf = (text: string): string => text.replace(/^\s*(?:0x|\\x)/i, "").replaceAll(/\s/g, "");

/** What to search for in bytes that are shown as hexadecimal digits. */
export function searchedDigits(text: string): string {
    const digits = digitsOf(text);
    return /[^\da-f]/i.test(digits) ? text : digits;
}

/** Converts a text from the window, which shows bytes as hexadecimal digits, to a value. */
export function columnValue({ kind, storage }: ValueColumn, text: string): NonNullable<Cell> {
    const isBinary = storage === undefined ? kind === "binary" || kind === "spatial" : storage === "blob";
    if (!isBinary) {
        return text;
    }
    const digits = digitsOf(text);
    if (digits.length % 2 > 0 || /[^\da-f]/i.test(digits)) {
        throw new Error(`"${text.slice(0, 40)}" isn't a binary value. Write its bytes as pairs of hexadecimal digits.`);
    }
    return Buffer.from(digits, "hex");
}
