/*
 * Turns a canonical type into a column type of SQL Server. ownType looks for a native type that is
 * wide enough; when it returns undefined, the type is described as text by textFor and textType
 * picks the column for it. Enums and intervals always take that second path.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { isVersion, textFor, type TextType } from "../../typeText.ts";

const longestText = 4000;
const longestBinary = 8000;
const mostPrecision = 38;
const mostDigits = 7;

/** Lengths are in UTF-16 units, and a character takes up to two. */
function textType({ length = Infinity, unit, isFixed }: TextType): string {
    // A length in bytes or UTF-16 units is already enough, but one in characters is doubled: 2000
    // characters become nvarchar(4000), and 2001 become nvarchar(max).
    const units = unit ? length : 2 * length;
    // A doubled length is only an upper bound, and nchar would pad every value up to it, so such
    // texts get a varying type.
    const name = isFixed && unit ? "nchar" : "nvarchar";
    return units <= longestText ? `${name}(${units})` : "nvarchar(max)";
}

/** Returns undefined if the engine has no type that is wide enough. */
function ownType(type: CanonicalType, version: string): string | undefined {
    switch (type.kind) {
        case "boolean":
            return "bit";
        case "integer": {
            const { bits, unsigned = false } = type;
            // The engine's tinyint runs from 0 to 255 and has no negative numbers, so 8 signed
            // bits need a smallint.
            const signed = { 8: "smallint", 16: "smallint", 32: "int", 64: "bigint" } as const;
            return unsigned ? ({ 8: "tinyint", 16: "int", 32: "bigint", 64: "decimal(20,0)" } as const)[bits] : signed[bits];
        }
        case "decimal": {
            const { precision = Infinity, scale } = type;
            // A decimal without a scale can have its point anywhere, which no fixed scale covers,
            // so it becomes text.
            return precision <= mostPrecision && scale !== undefined ? `decimal(${precision},${scale})` : undefined;
        }
        case "float":
            return type.bits === 32 ? "real" : "float";
        case "binary": {
            const { length = Infinity, isFixed } = type;
            return length <= longestBinary ? `${isFixed ? "binary" : "varbinary"}(${length})` : "varbinary(max)";
        }
        case "date":
            return "date";
        case "time": {
            const { digits = mostDigits, hasZone, isDuration } = type;
            return digits <= mostDigits && !hasZone && !isDuration ? `time(${digits})` : undefined;
        }
        case "timestamp": {
            const { digits = mostDigits, hasZone } = type;
            return digits <= mostDigits ? `${hasZone ? "datetimeoffset" : "datetime2"}(${digits})` : undefined;
        }
        case "uuid":
            return "uniqueidentifier";
        case "json":
            return isVersion(version, 17) && !type.isVerbatim ? "json" : undefined;
        case "xml":
            return "xml";
        case "spatial":
            return type.isGeography ? "geography" : "geometry";
        case "other":
            return type.engine === "mssql" ? type.type : undefined;
        default:
            return undefined;
    }
}

export const fromCanonical = (type: CanonicalType, version = ""): string => ownType(type, version) ?? textType(textFor(type));
