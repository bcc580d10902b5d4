/*
 * Turns a canonical type into a column type of Oracle. ownType chooses a native type, in some
 * cases by the server's version, and anything it leaves undefined is stored as text by way of
 * textFor and textType. Times of day, durations, UUIDs and enums go that way.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { isVersion, textFor, type TextType } from "../../typeText.ts";

/** In bytes, whatever unit the length is in. */
const longestText = 4000;
const longestFixed = 2000;
const longestNational = 2000;
const longestBinary = 2000;
const mostPrecision = 38;
const mostScale = 127;
/** The precision of a number without a fixed decimal point. */
const mostNumberDigits = 40;
const mostDigits = 9;

/**
 * The most bytes that one unit can take in UTF-8. A character outside the basic plane has four
 * bytes but counts as two UTF-16 units, so three per unit is enough.
 */
const bytesOfUnit = { utf8: 1, utf16: 3, character: 4 } as const;

function textType({ length = Infinity, unit, isFixed }: TextType): string {
    // 1000 characters may take 4000 bytes and still fit in VARCHAR2, while 1001 need a CLOB. 1334
    // UTF-16 units may take 4002 bytes and go to NVARCHAR2. An unlimited length ends up as CLOB.
    const bytes = length * bytesOfUnit[unit ?? "character"];
    if (bytes <= longestText) {
        return `${isFixed && bytes <= longestFixed ? "CHAR" : "VARCHAR2"}(${length} ${unit === "utf8" ? "BYTE" : "CHAR"})`;
    }
    return unit === "utf16" && length <= longestNational ? `NVARCHAR2(${length})` : "CLOB";
}

/** Returns undefined if the engine has no type that is wide enough. */
function ownType(type: CanonicalType, version: string): string | undefined {
    switch (type.kind) {
        case "boolean":
            return isVersion(version, 23) ? "BOOLEAN" : "NUMBER(1)";
        case "integer":
            // The precision is the digit count of the largest value: 255 has 3, 65,535 has 5 and
            // 4,294,967,295 has 10.
            return `NUMBER(${{ 8: 3, 16: 5, 32: 10, 64: type.unsigned ? 20 : 19 }[type.bits]})`;
        case "decimal": {
            const { precision = Infinity, scale } = type;
            if (scale === undefined) {
                return precision <= mostNumberDigits ? "NUMBER" : undefined;
            }
            return precision <= mostPrecision && scale <= mostScale ? `NUMBER(${precision}${scale ? `,${scale}` : ""})` : undefined;
        }
        case "float":
            return type.bits === 32 ? "BINARY_FLOAT" : "BINARY_DOUBLE";
        case "binary":
            return type.length !== undefined && type.length <= longestBinary ? `RAW(${type.length})` : "BLOB";
        case "date":
            return "DATE";
        case "timestamp": {
            const { digits = mostDigits, hasZone } = type;
            // DATE has a time of day down to the second, so it suffices for timestamps without a
            // fraction or zone.
            return digits === 0 && !hasZone ? "DATE" : `TIMESTAMP(${Math.min(digits, mostDigits)})${hasZone ? " WITH TIME ZONE" : ""}`;
        }
        case "json":
            return isVersion(version, 21) && !type.isVerbatim ? "JSON" : undefined;
        case "xml":
            return "XMLTYPE";
        case "spatial":
            return "MDSYS.SDO_GEOMETRY";
        case "other":
            return type.engine === "oracle" ? type.type : undefined;
        default:
            return undefined;
    }
}

export const fromCanonical = (type: CanonicalType, version = ""): string => ownType(type, version) ?? textType(textFor(type));
