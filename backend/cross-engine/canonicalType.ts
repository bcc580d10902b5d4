import type { EngineId } from "../../language/engines.ts";

/**
 * A type that every engine can be asked for, wide enough for all values of the one that it stands for. What a length or a number
 * of digits doesn't say is the widest that the engine has.
 *
 * An engine without a type as wide holds the values as text. Whoever has seen them narrows the type first: numbers without a
 * precision and times with more than six digits are the usual cases.
 *
 * Dates go from the year 1 to 9999. The few values beyond (infinity, NaN, years before Christ) are refused where there is no room.
 */
export type CanonicalType =
    | { kind: "boolean" }
    /** Where an engine has no type for them, one of its small numbers is for truths. */
    | { kind: "integer"; bits: 8 | 16 | 32 | 64; unsigned?: boolean; isForTruths?: boolean }
    /** Without a scale the point may stand anywhere among its digits; without a precision they have no limit. */
    | { kind: "decimal"; precision?: number; scale?: number }
    | { kind: "float"; bits: 32 | 64 }
    /** Its length counts characters, or the units of their encoding where an engine does. */
    | { kind: "text"; length?: number; unit?: "utf16" | "utf8"; isFixed?: boolean }
    | { kind: "binary"; length?: number; isFixed?: boolean }
    | { kind: "date" }
    /** Its digits are those of a second's fraction. A duration goes beyond a day, in both directions. */
    | { kind: "time"; digits?: number; hasZone?: boolean; isDuration?: boolean }
    /** With a zone it is a moment, whatever its offset. Some begin in 1970 and end in 2038. */
    | { kind: "timestamp"; digits?: number; hasZone?: boolean; endsIn2038?: boolean }
    | { kind: "interval" }
    | { kind: "uuid" }
    /** Verbatim it keeps its blanks and the order of its names. */
    | { kind: "json"; isVerbatim?: boolean }
    | { kind: "xml" }
    | { kind: "enum"; values: string[] }
    | { kind: "spatial"; isGeography?: boolean }
    /** Only its own engine knows it: elsewhere it is text. */
    | { kind: "other"; engine: EngineId; type: string };
