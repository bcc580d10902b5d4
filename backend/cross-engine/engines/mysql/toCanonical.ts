/*
 * Reads a column type of MySQL or MariaDB into its canonical form. Lists of values are taken from
 * the raw text first; the rest goes through readTypeText, whose name still includes attributes
 * such as "unsigned". Families of types are then handled by tables and patterns, and the switch
 * takes the single names that are left. The order matters, because tinyint(1) has to be caught
 * before the other integers.
 */
import type { CanonicalType } from "../../canonicalType.ts";
import { decimalType, readTypeText } from "../../typeText.ts";

/**
 * A mediumint has 24 bits and takes the next canonical width, so it comes back as an int.
 */
const integers: Record<string, 8 | 16 | 32 | 64> = { tinyint: 8, smallint: 16, mediumint: 32, int: 32, integer: 32, bigint: 64 };

/** In bytes, as the engine counts them. The largest types have practically no limit. */
const textLengths: Record<string, number | undefined> = { tiny: 255, "": 65_535, medium: 16_777_215, long: undefined };

const spatialTypes = /^(?:geometry|point|linestring|polygon|multi(?:point|linestring|polygon)|geom(?:etry)?collection)$/;

/**
 * A backslash before any other character stands for that character itself, as in \' or \\.
 */
const escaped: Record<string, string> = { n: "\n", r: "\r", 0: "\0" };

/** The type "enum('a','it''s')" has two values. The server writes some characters with a backslash. */
const valuesOf = (type: string): string[] =>
    [...type.matchAll(/'((?:[^'\\]|''|\\[^])*)'/g)].map(([, value]) =>
        value!.replaceAll(/''|\\([^])/g, (_, sign?: string) => (sign === undefined ? "'" : (escaped[sign] ?? sign))),
    );

export function toCanonical(type: string): CanonicalType {
    const [, list] = /^(enum|set)\s*\(/i.exec(type) ?? [];
    if (list) {
        // The longest value of a set has all members at once: set('a','bc') can hold "a,bc", so
        // the length is 4.
        const values = valuesOf(type);
        // A value of a set can contain any of them, separated by commas.
        return list.toLowerCase() === "enum" ? { kind: "enum", values } : { kind: "text", length: values.join(",").length };
    }
    const { name: whole, size, scale = 0 } = readTypeText(type);
    const [name = "", ...attributes] = whole.split(" ");
    const unsigned = attributes.includes("unsigned");
    // The width of plain "text" is an empty string, which is falsy, so only the second group tells
    // whether the pattern matched.
    const [, width, large] = /^(tiny|medium|long|)(text|blob)$/.exec(name) ?? [];
    if (large) {
        const length = textLengths[width!];
        // Without a length there is nothing to count, so longtext gets no unit either.
        return large === "blob" ? { kind: "binary", length } : { kind: "text", length, ...(length && { unit: "utf8" }) };
    }
    if (name === "tinyint" && size === 1) {
        return { kind: "integer", bits: 8, isForTruths: true };
    }
    if (name in integers) {
        return { kind: "integer", bits: integers[name]!, ...(unsigned && { unsigned }) };
    }
    if (spatialTypes.test(name)) {
        return { kind: "spatial" };
    }
    switch (name) {
        case "bit":
            // The bits represent a number.
            return (size ?? 1) === 1 ? { kind: "boolean" } : { kind: "integer", bits: bitsFor(size!), unsigned: true };
        // Years go up to 2155, too many for 8 bits.
        case "year":
            return { kind: "integer", bits: 16 };
        case "decimal":
        case "numeric":
            return decimalType(size ?? 10, scale);
        case "float":
            // A single size above 24 makes the column a double, as in float(30). With decimal
            // places, as in float(30,2), it stays a four-byte float.
            return { kind: "float", bits: (size ?? 0) > 24 && scale === 0 ? 64 : 32 };
        case "double":
        case "real":
            return { kind: "float", bits: 64 };
        case "char":
            return { kind: "text", length: size ?? 1, isFixed: true };
        case "varchar":
            return { kind: "text", length: size };
        case "binary":
            return { kind: "binary", length: size ?? 1, isFixed: true };
        case "varbinary":
            return { kind: "binary", length: size };
        case "date":
            return { kind: "date" };
        case "time":
            // Values range from -838:59:59 to 838:59:59, so this is a duration rather than a time
            // of day. Without a size, the engine keeps no fraction of a second.
            return { kind: "time", digits: size ?? 0, isDuration: true };
        case "datetime":
            return { kind: "timestamp", digits: size ?? 0 };
        case "timestamp":
            return { kind: "timestamp", digits: size ?? 0, hasZone: true, endsIn2038: true };
        case "json":
            return { kind: "json" };
        case "uuid":
            return { kind: "uuid" };
        default:
            return { kind: "other", engine: "mysql", type };
    }
}

/**
 * Picks the smallest width with enough room: bit(12) becomes a 16-bit integer. The result is used
 * as unsigned, so bit(8) with its largest value of 255 still fits in 8 bits.
 */
const bitsFor = (size: number): 8 | 16 | 32 | 64 => ([8, 16, 32, 64] as const).find((bits) => size <= bits) ?? 64;
