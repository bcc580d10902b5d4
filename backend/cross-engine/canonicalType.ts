import type { EngineId } from "../../language/engines.ts";

/**
 * A type that can be translated to every engine and is wide enough for all values of the original. If a length or a precision is missing,
 * it is the largest that the engine has.
 *
 * An engine without a type that is wide enough stores the values as text. A caller that has seen the values should narrow the type first.
 * Numbers without a precision and times with more than six digits are the usual cases.
 *
 * Dates range from year 1 to 9999. The few values beyond (infinity, NaN, years BC) are refused if the target can't store them.
 */
export type CanonicalType =
    | { kind: "boolean" }
    /** `isForTruths` marks a small integer type in an engine that has no boolean type. */
    | { kind: "integer"; bits: 8 | 16 | 32 | 64; unsigned?: boolean; isForTruths?: boolean }
    /** Without a scale, the decimal point may be anywhere among the digits. Without a precision, there is no limit to them. */
    | { kind: "decimal"; precision?: number; scale?: number }
    | { kind: "float"; bits: 32 | 64 }
    /** The length is in characters, or in code units of the encoding if the engine counts those. */
    | { kind: "text"; length?: number; unit?: "utf16" | "utf8"; isFixed?: boolean }
    | { kind: "binary"; length?: number; isFixed?: boolean }
    | { kind: "date" }
    /** `digits` are the decimal places of a second. A duration may be negative or longer than a day. */
    | { kind: "time"; digits?: number; hasZone?: boolean; isDuration?: boolean }
    /** With a zone it is a point in time, whatever its offset. Some types only cover the years from 1970 to 2038, or have no seconds. */
    | { kind: "timestamp"; digits?: number; hasZone?: boolean; endsIn2038?: boolean; isToMinutes?: boolean }
    | { kind: "interval" }
    | { kind: "uuid" }
    /** A verbatim value keeps its spaces and the order of its members. */
    | { kind: "json"; isVerbatim?: boolean }
    | { kind: "xml" }
    | { kind: "enum"; values: string[] }
    | { kind: "spatial"; isGeography?: boolean }
    /** Only its own engine has this type. Elsewhere the values are stored as text. */
    | { kind: "other"; engine: EngineId; type: string };
