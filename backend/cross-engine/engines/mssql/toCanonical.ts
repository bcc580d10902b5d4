/*
 * Reads a column type of SQL Server into its canonical form. readTypeText splits the text into a
 * name and up to two numbers, and the switch gives those numbers their meaning: a length, a
 * precision or decimal places. Where a number is missing, the engine's own default takes its
 * place, because a missing length or precision would otherwise mean "no limit".
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { decimalType, readTypeText } from "../../typeText.ts";

/** Its bytes never contain more than the same number of UTF-16 units, whatever the collation. */
const text = (length?: number, isFixed?: boolean): CanonicalType => ({ kind: "text", length, ...(length && { unit: "utf16" }), isFixed });

/** The engine's default number of decimal places. */
const usualDigits = 7;

export function toCanonical(type: string): CanonicalType {
    const { name, size, scale = 0 } = readTypeText(type);
    switch (name) {
        case "bit":
            return { kind: "boolean" };
        case "tinyint":
            return { kind: "integer", bits: 8, unsigned: true };
        case "smallint":
            return { kind: "integer", bits: 16 };
        case "int":
            return { kind: "integer", bits: 32 };
        case "bigint":
            return { kind: "integer", bits: 64 };
        case "decimal":
        case "numeric":
            return decimalType(size ?? 18, scale);
        case "money":
            // The largest amount is 922,337,203,685,477.5807, which has 15 digits before the point
            // and 4 after it.
            return decimalType(19, 4);
        case "smallmoney":
            return decimalType(10, 4);
        case "real":
            return { kind: "float", bits: 32 };
        case "float":
            // The size counts binary digits: up to 24 fit in four bytes, and float without a size
            // means float(53).
            return { kind: "float", bits: (size ?? 53) > 24 ? 64 : 32 };
        case "char":
        case "nchar":
            return text(size ?? 1, true);
        case "varchar":
        case "nvarchar":
        case "text":
        case "ntext":
            // Without a size the length stays undefined, which stands for unlimited text.
            return text(size);
        case "sysname":
            return text(128);
        case "binary":
            return { kind: "binary", length: size ?? 1, isFixed: true };
        case "varbinary":
        case "image":
            return { kind: "binary", length: size };
        case "rowversion":
        case "timestamp":
            // Despite its name, timestamp is the older word for rowversion, an eight-byte counter
            // without any date or time.
            return { kind: "binary", length: 8, isFixed: true };
        case "date":
            return { kind: "date" };
        // A size of 0 is valid and means whole seconds, so only a missing one may be replaced by
        // the default.
        case "time":
            return { kind: "time", digits: size ?? usualDigits };
        case "smalldatetime":
            return { kind: "timestamp", digits: 0, isToMinutes: true };
        case "datetime":
            // The engine rounds to steps of 1/300 second, shown as .000, .003 or .007, so three
            // digits are enough.
            return { kind: "timestamp", digits: 3 };
        case "datetime2":
            return { kind: "timestamp", digits: size ?? usualDigits };
        case "datetimeoffset":
            return { kind: "timestamp", digits: size ?? usualDigits, hasZone: true };
        case "uniqueidentifier":
            return { kind: "uuid" };
        case "json":
            return { kind: "json" };
        case "xml":
            return { kind: "xml" };
        case "geometry":
            return { kind: "spatial" };
        case "geography":
            return { kind: "spatial", isGeography: true };
        default:
            // The complete text is kept, so that fromCanonical of the same engine can return it
            // unchanged.
            return { kind: "other", engine: "mssql", type };
    }
}
