/**
 * A type that every engine can be asked for. What a length, precision or number of digits doesn't say is the widest that the
 * engine has.
 */
export type CanonicalType =
    | { kind: "boolean" }
    | { kind: "integer"; bits: 8 | 16 | 32 | 64; unsigned?: boolean }
    | { kind: "decimal"; precision?: number; scale?: number }
    | { kind: "float"; bits: 32 | 64 }
    /** Its length counts characters. */
    | { kind: "text"; length?: number; isFixed?: boolean }
    | { kind: "binary"; length?: number; isFixed?: boolean }
    | { kind: "date" }
    /** Its digits are those of a second's fraction. */
    | { kind: "time"; digits?: number; hasZone?: boolean }
    | { kind: "timestamp"; digits?: number; hasZone?: boolean }
    | { kind: "interval" }
    | { kind: "uuid" }
    | { kind: "json" }
    | { kind: "xml" }
    | { kind: "enum"; values: string[] }
    | { kind: "spatial"; isGeography?: boolean }
    /** Only its own engine knows it: elsewhere it is text. */
    | { kind: "other"; type: string };
