/*
 * Turns a canonical type into a column type of PostgreSQL, spelled with the long names that
 * toCanonical reads. ownType handles the native types, and what it leaves undefined, such as an
 * enum, becomes text through textFor and textType. No choice depends on the server's version, so
 * fromCanonical doesn't take one.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { sized, textFor, type TextType } from "../../typeText.ts";

const longestText = 10_485_760;
const mostPrecision = 1000;
const mostDigits = 6;

/**
 * The unit can be ignored: a text never has more characters than bytes or UTF-16 units, so the
 * same number of characters is always enough.
 */
const textType = ({ length = Infinity, isFixed }: TextType): string =>
    length <= longestText ? `character${isFixed ? "" : " varying"}(${length})` : "text";

/** Returns undefined if the engine has no type that is wide enough. */
function ownType(type: CanonicalType): string | undefined {
    switch (type.kind) {
        case "boolean":
            return "boolean";
        case "integer": {
            // There is no one-byte integer, so 8 bits take a smallint, signed or not. Wider
            // unsigned types move up one size, and 64 bits need numeric for their 20 digits.
            const signed = { 8: "smallint", 16: "smallint", 32: "integer", 64: "bigint" } as const;
            return type.unsigned
                ? ({ 8: "smallint", 16: "integer", 32: "bigint", 64: "numeric(20,0)" } as const)[type.bits]
                : signed[type.bits];
        }
        case "decimal": {
            const { precision = Infinity, scale } = type;
            // Plain numeric accepts any position of the decimal point, so decimals never have to
            // become text here.
            return precision <= mostPrecision && scale !== undefined ? `numeric(${precision},${scale})` : "numeric";
        }
        case "float":
            return type.bits === 32 ? "real" : "double precision";
        case "binary":
            return "bytea";
        case "date":
            return "date";
        case "time":
        case "timestamp": {
            const { kind, digits = mostDigits, hasZone } = type;
            if (digits > mostDigits) {
                return undefined;
            }
            // Six digits are the default and are left out, while 0 is passed on because it means
            // whole seconds.
            const size = digits === mostDigits ? undefined : digits;
            // A time of day ends at 24:00, so a duration such as 838:59:59 needs an interval.
            return kind === "time" && type.isDuration
                ? sized("interval", size)
                : `${sized(kind, size)} ${hasZone ? "with" : "without"} time zone`;
        }
        case "interval":
            return "interval";
        case "uuid":
            return "uuid";
        case "json":
            return type.isVerbatim ? "json" : "jsonb";
        case "xml":
            return "xml";
        case "spatial":
            return type.isGeography ? "geography" : "geometry";
        case "other":
            return type.engine === "pgsql" ? type.type : undefined;
        default:
            return undefined;
    }
}

export const fromCanonical = (type: CanonicalType): string => ownType(type) ?? textType(textFor(type));
