import type { CanonicalType } from "../../canonicalType.ts";

/** The number of digits that a floating-point number always keeps. */
const mostPrecision = 15;

/** The declared type decides which texts are converted to numbers. A TEXT column converts none. */
export function fromCanonical(type: CanonicalType): string {
    switch (type.kind) {
        case "boolean":
            return "BOOLEAN";
        case "integer":
            return type.bits === 64 && type.unsigned ? "TEXT" : "INTEGER";
        case "decimal": {
            const { precision = Infinity, scale } = type;
            return precision <= mostPrecision && scale !== undefined ? `DECIMAL(${precision},${scale})` : "TEXT";
        }
        case "float":
            return "REAL";
        case "binary":
        case "spatial":
            return "BLOB";
        case "date":
            return "DATE";
        case "time":
            return type.isDuration ? "TEXT" : type.hasZone ? "TIME WITH TIME ZONE" : "TIME";
        case "timestamp":
            return type.hasZone ? "TIMESTAMP WITH TIME ZONE" : "DATETIME";
        case "other":
            return type.engine === "sqlite" ? type.type : "TEXT";
        default:
            return "TEXT";
    }
}
