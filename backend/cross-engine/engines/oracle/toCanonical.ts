/*
 * Reads a column type of Oracle into its canonical form. readTypeText separates the numbers from
 * the name, even where they stand in the middle as in "TIMESTAMP(6) WITH TIME ZONE", so the cases
 * compare names in lower case without sizes. Names that no case lists, such as interval types,
 * keep their full text and become text columns in other engines.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { decimalType, readTypeText } from "../../typeText.ts";

/** The largest number of digits that a number keeps, wherever the decimal point is. */
const numberDigits = 40;
const integerDigits = 38;

/** Lengths are in bytes of the database's character set unless the type says "char". */
const unitOf = (type: string): "utf8" | undefined => (/\bchar\s*\)/i.test(type) ? undefined : "utf8");

export function toCanonical(type: string): CanonicalType {
    const { name, size, scale } = readTypeText(type);
    switch (name) {
        case "number":
            // NUMBER alone lets the decimal point be anywhere, so it gets no scale. NUMBER(10) has
            // a scale of 0 and holds whole numbers only.
            return size === undefined ? { kind: "decimal", precision: numberDigits } : decimalType(size, scale ?? 0);
        case "integer":
            return decimalType(integerDigits, 0);
        case "float":
            // The size of a FLOAT counts binary digits, so it can't serve as a decimal precision
            // and is ignored.
            return { kind: "decimal", precision: numberDigits };
        case "binary_float":
            return { kind: "float", bits: 32 };
        case "binary_double":
            return { kind: "float", bits: 64 };
        case "boolean":
            return { kind: "boolean" };
        case "varchar2":
        case "char":
            // VARCHAR2(20 CHAR) has 20 characters, whereas VARCHAR2(20) and VARCHAR2(20 BYTE) are
            // read as 20 bytes.
            return { kind: "text", length: size ?? 1, unit: unitOf(type), isFixed: name === "char" };
        case "nvarchar2":
        case "nchar":
            return { kind: "text", length: size ?? 1, unit: "utf16", isFixed: name === "nchar" };
        case "clob":
        case "nclob":
        case "long":
            return { kind: "text" };
        case "raw":
            return { kind: "binary", length: size };
        case "blob":
        case "long raw":
            return { kind: "binary" };
        case "date":
            // Oracle's dates include a time of day.
            return { kind: "timestamp", digits: 0 };
        case "timestamp":
            return { kind: "timestamp", digits: size ?? 6 };
        case "timestamp with time zone":
        case "timestamp with local time zone":
            // Both types are points in time, so the local variant comes back as the plain one with
            // a time zone.
            return { kind: "timestamp", digits: size ?? 6, hasZone: true };
        case "json":
            return { kind: "json" };
        case "xmltype":
        case "sys.xmltype":
        case "public.xmltype":
            return { kind: "xml" };
        case "sdo_geometry":
        case "mdsys.sdo_geometry":
        case "public.sdo_geometry":
            return { kind: "spatial" };
        default:
            return { kind: "other", engine: "oracle", type };
    }
}
