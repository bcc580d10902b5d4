import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { numberKey, shownText, timeKey } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell } from "../sessions/engineSession.ts";

/** How the values of two columns are compared. */
export type ValueForm = "number" | "time" | "uuid" | "text" | "json" | "binary";

const forms: Record<CanonicalType["kind"], ValueForm> = {
    boolean: "number",
    integer: "number",
    decimal: "number",
    float: "number",
    date: "time",
    time: "time",
    timestamp: "time",
    interval: "text",
    uuid: "uuid",
    json: "json",
    binary: "binary",
    spatial: "binary",
    text: "text",
    xml: "text",
    enum: "text",
    other: "text",
};

/** MySQL doesn't convert vectors to text, nor compare them with bytes. */
export const isMysqlVector = (type: CanonicalType): boolean =>
    type.kind === "other" && type.engine === "mysql" && /^vector/i.test(type.type);

export const ownForm = (type: CanonicalType): ValueForm => (isMysqlVector(type) ? "binary" : forms[type.kind]);

/** A text column may contain values for which the other column has a type. Other combinations are compared as text. */
export function commonForm(one: CanonicalType, other: CanonicalType): ValueForm {
    const [first, second] = [ownForm(one), ownForm(other)];
    if (first === second || second === "text") {
        return first;
    }
    return first === "text" ? second : "text";
}

const truths: Record<string, string> = { true: "1", false: "0" };

/** Convert values to texts whose byte order is the order of the values. Equal texts mean equal values. */
const keyTexts: Record<ValueForm, (text: string) => string> = {
    number: (text) => numberKey(truths[text] ?? text),
    time: timeKey,
    uuid: (text) => text.toLowerCase().replaceAll(/[{}-]/g, ""),
    text: (text) => text,
    json: (text) => text,
    binary: (text) => text,
};

/** Not a regular expression, because that would take quadratic time for many spaces within a text. */
export function withoutEndBlanks(text: string): string {
    let end = text.length;
    while (text.charAt(end - 1) === " ") {
        end--;
    }
    return text.slice(0, end);
}

/** Converts the values of a column to their form in a key. Padding spaces are ignored. */
export const keyTextOf = (form: ValueForm, isFilledUp: boolean): ((cell: NonNullable<Cell>) => string) => {
    const keyText = keyTexts[form];
    return isFilledUp ? (cell) => keyText(withoutEndBlanks(shownText(cell)!)) : (cell) => keyText(shownText(cell)!);
};

/** Compares by UTF-8 bytes. JavaScript would sort characters of two UTF-16 units before some characters of one. */
function compareBytes(one: string, other: string): number {
    const end = Math.min(one.length, other.length);
    for (let at = 0; at < end; at++) {
        let first = one.charCodeAt(at);
        let second = other.charCodeAt(at);
        if (first !== second) {
            if (first >= 0xd8_00 && second >= 0xd8_00) {
                first += first >= 0xe0_00 ? -0x8_00 : 0x20_00;
                second += second >= 0xe0_00 ? -0x8_00 : 0x20_00;
            }
            return first - second;
        }
    }
    return one.length - other.length;
}

/** JavaScript numbers keep all digits of such texts. An empty text is excluded, because JavaScript converts it to 0. */
const isShortNumber = (text: string): boolean => text.length <= 15 && /^-?(?:\d+\.?\d*|\.\d+)$/.test(text);

/** Compares two values of a key. NULL comes first. */
export function keyOrder(form: ValueForm, isFilledUp: boolean): (one: Cell, other: Cell) => number {
    const keyText = keyTextOf(form, isFilledUp);
    return (one, other) => {
        if (one === other) {
            return 0;
        }
        if (one === null || other === null) {
            return one === null ? -1 : 1;
        }
        if (one instanceof Uint8Array && other instanceof Uint8Array) {
            return Buffer.compare(one, other);
        }
        if (form === "number" && typeof one === "string" && typeof other === "string" && isShortNumber(one) && isShortNumber(other)) {
            return Number(one) - Number(other);
        }
        return compareBytes(keyText(one), keyText(other));
    };
}
