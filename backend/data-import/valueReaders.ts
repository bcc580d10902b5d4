/*
 * Picks the function that checks a column's texts and rewrites them in the spelling the import
 * uses. Numbers, dates and times go to readers from other modules, and the other types are handled
 * here. Messages, sets and limits are prepared when the reader is created, once per column, so
 * each value only costs a call of the returned function. The caller, createColumnReader, has
 * already trimmed the text and dealt with empty values and the word for NULL.
 */
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { FileColumn } from "./importTypes.ts";
import { decimalReader, floatReader, integerReader } from "./numberReaders.ts";
import { dayReader, momentReader } from "./timeReaders.ts";
import { misfit, type ValueReader } from "./valueReader.ts";

const notTrueOrFalse = misfit("Neither true nor false");
const notAUuid = misfit("Not a UUID");
const notJson = misfit("Not JSON");
const notBytes = misfit("Not bytes, which are written as pairs of the digits 0 to 9 and a to f");

/** Spreadsheets write the words of their own language. */
const truths = new Map(
    Object.entries({
        true: "true",
        t: "true",
        yes: "true",
        y: "true",
        on: "true",
        wahr: "true",
        ja: "true",
        vrai: "true",
        oui: "true",
        verdadero: "true",
        verdadeiro: "true",
        sí: "true",
        vero: "true",
        sì: "true",
        waar: "true",
        prawda: "true",
        tak: "true",
        1: "true",
        false: "false",
        f: "false",
        no: "false",
        n: "false",
        off: "false",
        falsch: "false",
        nein: "false",
        faux: "false",
        non: "false",
        falso: "false",
        onwaar: "false",
        nee: "false",
        fałsz: "false",
        nie: "false",
        0: "false",
    }),
);
/**
 * The same words for integer columns that hold truths: "ja" becomes "1" and "nein" becomes "0".
 */
const truthNumbers = new Map([...truths].map(([word, truth]) => [word, truth === "true" ? "1" : "0"]));

/**
 * The five groups let the replacement put the hyphens back, wherever the text left them out.
 */
export const uuid = /^\{?([\da-f]{8})-?([\da-f]{4})-?([\da-f]{4})-?([\da-f]{4})-?([\da-f]{12})\}?$/i;

/**
 * Matches the spelling that is passed on, so such a text needs no rewriting.
 */
const plainUuid = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/;

/**
 * Parses only to check. The text itself is passed on, so long numbers keep digits that parsing
 * would round.
 */
function isJson(text: string): boolean {
    try {
        JSON.parse(text);
        return true;
    } catch {
        return false;
    }
}

/** The length of a text in the unit of its column. */
const lengths = {
    // Counts code points, so an emoji stored as a surrogate pair is 1, not 2. Without a high
    // surrogate, the length is already that count.
    characters: (text: string): number => (/[\ud800-\udbff]/.test(text) ? [...text].length : text.length),
    utf16: (text: string): number => text.length,
    utf8: (text: string): number => Buffer.byteLength(text),
};
/** The most bytes of UTF-8 that one UTF-16 unit can take. */
const mostBytes = 3;

const asItIs: ValueReader = (text) => text;

/** Values of every type except text are trimmed. */
export function createValueReader(
    { type, dayFirst, currency }: Pick<FileColumn, "type" | "dayFirst" | "currency">,
    decimalComma: boolean,
): ValueReader {
    switch (type.kind) {
        case "boolean":
            // The keys are in lower case, so "WAHR" is found too. A Map has no inherited entries
            // that a text like "constructor" could hit.
            return (text) => truths.get(text.toLowerCase()) ?? notTrueOrFalse;
        case "integer": {
            const read = integerReader(type.bits, type.unsigned === true, decimalComma, currency);
            // Words come first; a text such as "5" isn't among them and is read as a number.
            return type.isForTruths ? (text) => truthNumbers.get(text.toLowerCase()) ?? read(text) : read;
        }
        case "decimal":
            return decimalReader(type, decimalComma, currency);
        case "float":
            return floatReader(decimalComma, currency);
        case "text": {
            const { length: most = Infinity, unit = "characters" } = type;
            // A text this short fits in any of the units, so it needs no counting. With a limit of
            // 30, counting starts at 11 UTF-16 units; without a limit, never.
            const surely = most / mostBytes;
            const tooLong = misfit(`Longer than ${most} ${unit === "utf8" ? "bytes" : "characters"}`);
            return (text) => (text.length > surely && lengths[unit](text) > most ? tooLong : text);
        }
        case "date":
            return dayReader(dayFirst);
        case "time":
        case "timestamp":
            return momentReader(type, dayFirst);
        case "uuid":
            return (text) =>
                plainUuid.test(text) ? text : uuid.test(text) ? text.replace(uuid, "$1-$2-$3-$4-$5").toLowerCase() : notAUuid;
        case "json":
            return (text) => (isJson(text) ? text : notJson);
        case "binary": {
            const { length = Infinity } = type;
            const tooLong = misfit(`More than ${length} bytes`);
            return (text) => {
                // The prefix isn't part of the bytes: "0xFF" becomes "ff".
                const digits = text.replace(/^(?:0x|\\x)/i, "");
                // Two digits make a byte, so an odd number of them can't be complete, and "0a1b"
                // counts as 2 against the limit.
                return digits.length % 2 === 1 || /[^\da-f]/i.test(digits)
                    ? notBytes
                    : digits.length / 2 > length
                      ? tooLong
                      : digits.toLowerCase();
            };
        }
        case "enum": {
            const values = new Set(type.values);
            const notOne = misfit(`Not one of ${type.values.slice(0, 5).join(", ")}${type.values.length > 5 ? "…" : ""}`);
            // The comparison is exact, including upper and lower case.
            return (text) => (values.has(text) ? text : notOne);
        }
        case "interval":
        case "xml":
        case "spatial":
        case "other":
            return asItIs;
    }
}

/** Whether the type has an empty text, so that an empty value may be something other than NULL. */
export const hasEmptyText = ({ kind }: CanonicalType): boolean => kind === "text" || kind === "other";
