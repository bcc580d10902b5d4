// How a result's values lie in its file: as the server wrote them, in columns without a type, since one with a type rounds
// large numbers.
import type { Cell } from "../sessions/engineSession.ts";

/** How much of a long value stands in its row, in UTF-16 units or in hexadecimal digits; the whole one lies apart. */
const shownLength = 500;

/** The driver ends a text at a zero and has no place for half a character, so such texts are kept as UTF-16. */
const oddText = /[\0\p{Surrogate}]/u;

export interface WholeValue {
    /** In UTF-16 units or in bytes. */
    length: number;
    isText: boolean;
    stored: string | Uint8Array;
}

/** Whether the value has to lie apart from its row. */
export const liesApart = (value: string | Uint8Array): boolean =>
    typeof value === "string" ? value.length > shownLength || oddText.test(value) : value.length * 2 > shownLength;

export function encodeApart(value: string | Uint8Array): { shown: string | Uint8Array; whole: WholeValue } {
    const { length } = value;
    if (typeof value !== "string") {
        return { shown: value.subarray(0, shownLength / 2), whole: { length, isText: false, stored: value } };
    }
    // A character of two units isn't cut in the middle.
    const end = /[\ud800-\udbff]/.test(value[shownLength - 1] ?? "") ? shownLength - 1 : shownLength;
    return {
        shown: value
            .slice(0, end)
            .replaceAll("\0", "\u2400")
            .replaceAll(/\p{Surrogate}/gu, "\ufffd"),
        whole: { length, isText: true, stored: oddText.test(value) ? Buffer.from(value, "utf16le") : value },
    };
}

export const decodeWhole = ({ isText, stored }: Pick<WholeValue, "isText" | "stored">): string | Uint8Array =>
    isText && typeof stored !== "string" ? Buffer.from(stored).toString("utf16le") : stored;

/** Bytes are shown as digits. */
export const shownText = (value: Cell): string | null => (value instanceof Uint8Array ? Buffer.from(value).toString("hex") : value);
