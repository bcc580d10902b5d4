import { quotedText } from "../../../../language/sqlTexts.ts";
import type { CanonicalType } from "../../canonicalType.ts";
import { isVersion, sized, textFor, type TextType } from "../../typeText.ts";

/**
 * The longest text and the largest number of bytes that can be indexed in full. Longer columns are stored outside the row, which has room
 * for 64 KB.
 */
const longestText = 768;
const longestBinary = 3072;
const longestFixed = 255;
const mostPrecision = 65;
const mostScale = 30;
const mostDigits = 6;

const bytesOfUnit = { utf8: 1, utf16: 3, character: 4 } as const;

/** Returns the "text" or "blob" type with room for this many bytes. */
const largeType = (name: string, bytes: number): string => `${bytes <= 65_535 ? "" : bytes <= 16_777_215 ? "medium" : "long"}${name}`;

function textType({ length = Infinity, unit, isFixed }: TextType): string {
    if (length > longestText) {
        return largeType("text", length * bytesOfUnit[unit ?? "character"]);
    }
    return `${isFixed && length <= longestFixed ? "char" : "varchar"}(${length})`;
}

/** Returns undefined if the engine has no type that is wide enough. */
function ownType(type: CanonicalType, version: string): string | undefined {
    switch (type.kind) {
        case "boolean":
            return "tinyint(1)";
        case "integer": {
            if (type.isForTruths) {
                return "tinyint(1)";
            }
            const name = { 8: "tinyint", 16: "smallint", 32: "int", 64: "bigint" }[type.bits];
            return type.unsigned ? `${name} unsigned` : name;
        }
        case "decimal": {
            const { precision = Infinity, scale = Infinity } = type;
            return precision <= mostPrecision && scale <= mostScale ? `decimal(${precision},${scale})` : undefined;
        }
        case "float":
            return type.bits === 32 ? "float" : "double";
        case "binary": {
            const { length = Infinity, isFixed } = type;
            if (length > longestBinary) {
                return largeType("blob", length);
            }
            return `${isFixed && length <= longestFixed ? "binary" : "varbinary"}(${length})`;
        }
        case "date":
            return "date";
        case "time":
        case "timestamp": {
            const { kind, digits = mostDigits, hasZone } = type;
            // The only type with a time zone ends in 2038.
            const isShort = kind === "timestamp" && type.endsIn2038;
            const name = hasZone ? "timestamp" : kind === "time" ? "time" : "datetime";
            return digits <= mostDigits && (!hasZone || isShort) ? sized(name, digits || undefined) : undefined;
        }
        case "uuid":
            return /mariadb/i.test(version) && isVersion(version, 10, 7) ? "uuid" : undefined;
        case "json":
            return type.isVerbatim ? undefined : "json";
        case "enum":
            return `enum(${type.values.map((value) => quotedText("mysql", value)).join(",")})`;
        case "spatial":
            return "geometry";
        case "other":
            return type.engine === "mysql" ? type.type : undefined;
        default:
            return undefined;
    }
}

export const fromCanonical = (type: CanonicalType, version = ""): string => ownType(type, version) ?? textType(textFor(type));
