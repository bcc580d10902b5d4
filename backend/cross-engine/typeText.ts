// What the types of all engines share: how their texts are built, and which text type can store the values of another type.
import type { CanonicalType } from "./canonicalType.ts";

export type TextType = Extract<CanonicalType, { kind: "text" }>;

const numberIn = (part: string): number | undefined => (/^\s*-?\d/.test(part) ? Number.parseInt(part, 10) : undefined);

/** The type "timestamp(3) with time zone" has the name "timestamp with time zone" and the size 3; "varchar(max)" has no size. */
export function readTypeText(text: string): { name: string; size?: number; scale?: number } {
    const [, before = "", size = "", scale = "", after = ""] = /^([^(]*)(?:\(\s*([^,)]*)(?:,([^)]*))?\)(.*))?$/s.exec(text) ?? [];
    return { name: `${before} ${after}`.trim().replaceAll(/\s+/g, " ").toLowerCase(), size: numberIn(size), scale: numberIn(scale) };
}

/**
 * A negative scale rounds before the decimal point, and a scale above the precision puts zeros after it. Both mean numbers with more
 * digits.
 */
export const decimalType = (precision: number, scale: number): CanonicalType => ({
    kind: "decimal",
    precision: Math.max(precision - Math.min(scale, 0), scale),
    scale: Math.max(scale, 0),
});

/** The most zeros before the first or after the last digit of a number without a fixed decimal point. */
const mostZeros = 130;

/** The minus sign, the decimal point and a zero before it. */
const besideDigits = 3;

/** Long enough for any value of the kind. */
const lengths = { integer: 20, float: 25, time: 40, timestamp: 40, date: 10, interval: 80, uuid: 36, boolean: 5 } as const;

const plain = (length: number): TextType => ({ kind: "text", length, unit: "utf8" });

/** Returns the text type that can store every value of a type. */
export function textFor(type: CanonicalType): TextType {
    switch (type.kind) {
        case "text":
            return type;
        case "decimal":
            return type.precision === undefined
                ? { kind: "text" }
                : plain(type.precision + besideDigits + (type.scale === undefined ? mostZeros : 0));
        case "enum":
            return { kind: "text", length: Math.max(1, ...type.values.map((value) => [...value].length)) };
        case "binary":
        case "json":
        case "xml":
        case "spatial":
        case "other":
            return { kind: "text" };
        default:
            return plain(lengths[type.kind]);
    }
}

/** Returns "name(3)", or only the name if there is no size. */
export const sized = (name: string, size: number | undefined): string => (size === undefined ? name : `${name}(${size})`);

/** Whether a server's version is at least this one, such as 10.11 for "MariaDB 10.11.19". An unknown version counts as the oldest. */
export function isVersion(version: string, major: number, minor = 0): boolean {
    const [, first = "0", second = "0"] = /(\d+)\.(\d+)/.exec(version) ?? [];
    return Number(first) > major || (Number(first) === major && Number(second) >= minor);
}
