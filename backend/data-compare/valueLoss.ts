/*
 * Picks, for one column, a test that tells whether a text would lose part of its value there. The
 * choice is made once from the engine and type, and the returned function then runs on single
 * texts. Undefined means that no check applies.
 */
import type { EngineId } from "../../language/engines.ts";
import { hasLetters } from "../codePages.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { numberKey } from "../result-cache/sqliteTypeEncoding.ts";
import { shortFloat } from "./exactColumn.ts";

/** The number of significant digits after the decimal point. */
const fractionOf = (text: string): number => /\.(\d*?)0*(?=\D|$)/.exec(text)?.[1]?.length ?? 0;

/**
 * Texts whose key begins with 8 don't count as numbers, so the numeric checks never report them.
 */
const isNumber = (text: string): boolean => !numberKey(text).startsWith("8");

/**
 * The pattern comes first because BigInt throws on "1.5". Wrapping to 64 bits changes
 * 9223372036854775808, but not 9223372036854775807.
 */
const isLong = (text: string): boolean => /^-?\d+$/.test(text) && BigInt.asIntN(64, BigInt(text)) === BigInt(text);

const changesAsDouble = (text: string): boolean => isNumber(text) && numberKey(String(Number(text))) !== numberKey(text);

/** Returns a check for values that a column of this type silently changes. */
export function valueLoss(engine: EngineId, type: CanonicalType, codePage?: string): ((text: string) => boolean) | undefined {
    if (engine === "sqlite") {
        const hasNumbers = type.kind === "integer" || type.kind === "decimal" || type.kind === "float";
        // 9007199254740993 would change as a double, but passes as a 64-bit integer.
        return hasNumbers ? (text) => !isLong(text) && changesAsDouble(text) : undefined;
    }
    switch (type.kind) {
        case "integer":
            return (text) => isNumber(text) && fractionOf(text) > 0;
        case "decimal": {
            const { scale } = type;
            // With scale 2, "1.250" passes because ending zeros don't count, while "1.255" is
            // reported.
            return scale === undefined ? undefined : (text) => isNumber(text) && fractionOf(text) > scale;
        }
        case "float":
            return type.bits === 32
                ? (text) => isNumber(text) && numberKey(shortFloat(String(Math.fround(Number(text))))) !== numberKey(text)
                : changesAsDouble;
        case "date":
            // The offset goes first, or the 2 in "00:00:00+02" would make midnight look like a
            // time that gets lost.
            return (text) => /\d[ T](?=.*[1-9])\d\d:/.test(text.replace(/[-+]\d\d(?::?\d\d)?$/, ""));
        case "time":
        case "timestamp": {
            const { digits } = type;
            if (type.kind === "timestamp" && type.isToMinutes) {
                return (text) => /:\d\d:(?!00)\d\d/.test(text);
            }
            return digits === undefined ? undefined : (text) => /:\d\d\./.test(text) && fractionOf(text) > digits;
        }
        case "enum":
            // MySQL would store the value with this number.
            return (text) => /^\d+$/.test(text) && !type.values.includes(text);
        case "text":
            return codePage === undefined ? undefined : (text) => !hasLetters(codePage, text);
        default:
            return undefined;
    }
}
