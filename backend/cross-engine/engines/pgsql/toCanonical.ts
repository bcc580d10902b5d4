/*
 * Reads a column type of PostgreSQL into its canonical form. readTypeText yields the name and the
 * numbers, a schema before a spatial type is cut off, and the switch compares the long names such
 * as "character varying". Whatever isn't listed, arrays included, keeps its full text as a type of
 * this engine alone.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { decimalType, readTypeText } from "../../typeText.ts";

/** The engine's default number of decimal places. */
const usualDigits = 6;

export function toCanonical(type: string): CanonicalType {
    const { name, size, scale = 0 } = readTypeText(type);
    // Types of an extension may have the name of their schema before them.
    switch (name.replace(/^.*\.(?=geo(?:metry|graphy)$)/, "")) {
        case "boolean":
            return { kind: "boolean" };
        case "smallint":
            return { kind: "integer", bits: 16 };
        case "integer":
            return { kind: "integer", bits: 32 };
        case "bigint":
            return { kind: "integer", bits: 64 };
        case "oid":
            // An oid goes up to 4,294,967,295, too much for a signed integer, so it comes back as
            // a bigint.
            return { kind: "integer", bits: 32, unsigned: true };
        case "numeric":
            // Without a precision the column has no fixed scale either, so the default of 0 must
            // not be applied.
            return size === undefined ? { kind: "decimal" } : decimalType(size, scale);
        case "money":
            // The amount is a 64-bit count of cents: 92,233,720,368,547,758.07 has 17 digits
            // before the point and 2 after it.
            return decimalType(19, 2);
        case "real":
            return { kind: "float", bits: 32 };
        case "double precision":
            return { kind: "float", bits: 64 };
        case "character":
            return { kind: "text", length: size ?? 1, isFixed: true };
        case "character varying":
        case "text":
            return { kind: "text", length: size };
        case "bytea":
            return { kind: "binary" };
        case "date":
            return { kind: "date" };
        case "time without time zone":
            return { kind: "time", digits: size ?? usualDigits };
        case "time with time zone":
            return { kind: "time", digits: size ?? usualDigits, hasZone: true };
        case "timestamp without time zone":
            return { kind: "timestamp", digits: size ?? usualDigits };
        case "timestamp with time zone":
            return { kind: "timestamp", digits: size ?? usualDigits, hasZone: true };
        case "uuid":
            return { kind: "uuid" };
        case "json":
            // This type stores the text as it was written, while jsonb drops spaces and reorders
            // the keys.
            return { kind: "json", isVerbatim: true };
        case "jsonb":
            return { kind: "json" };
        case "xml":
            return { kind: "xml" };
        case "geometry":
            return { kind: "spatial" };
        case "geography":
            return { kind: "spatial", isGeography: true };
        default:
            // An interval may name its fields, as in "interval day to second", so only the first
            // word is compared. The fields are dropped, and the type comes back as a plain
            // interval.
            return /^interval\b/.test(name) && !name.endsWith("[]") ? { kind: "interval" } : { kind: "other", engine: "pgsql", type };
    }
}
