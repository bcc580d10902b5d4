// What the engines' types have in common: how their texts are built, and which text holds the values of a type.
import type { CanonicalType } from "./canonicalType.ts";

export type TextType = Extract<CanonicalType, { kind: "text" }>;

const numberIn = (part: string): number | undefined => (/^\s*-?\d/.test(part) ? Number.parseInt(part, 10) : undefined);

/** "timestamp(3) with time zone" has the name "timestamp with time zone" and the number 3; "varchar(max)" has no number. */
export function readTypeText(text: string): { name: string; size?: number; scale?: number } {
    const [, before = "", size = "", scale = "", after = ""] = /^([^(]*)(?:\(\s*([^,)]*)(?:,([^)]*))?\)(.*))?$/s.exec(text) ?? [];
    return { name: `${before} ${after}`.trim().replaceAll(/\s+/g, " ").toLowerCase(), size: numberIn(size), scale: numberIn(scale) };
}

/** A scale below 0 rounds before the point, and one above the precision leaves zeros behind it: both are numbers of more digits. */
export const decimalType = (precision: number, scale: number): CanonicalType => ({
    kind: "decimal",
    precision: Math.max(precision - Math.min(scale, 0), scale),
    scale: Math.max(scale, 0),
});

/** The most digits before the first or behind the last one of a number whose point may stand anywhere. */
const mostZeros = 130;

/** A sign, the point and a zero before it. */
const besideDigits = 3;

/** Longer than any value of the kind. */
const lengths = { integer: 20, float: 25, time: 40, timestamp: 40, date: 10, interval: 80, uuid: 36, boolean: 5 } as const;

const plain = (length: number): TextType => ({ kind: "text", length, unit: "utf8" });

/** The text that holds every value of a type. */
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

/** "name(3)", or without a number when there is none. */
export const sized = (name: string, size: number | undefined): string => (size === undefined ? name : `${name}(${size})`);

/** The first parts of a version: 10.11 of "MariaDB 10.11.19". Without a version it is the oldest. */
export function isVersion(version: string, major: number, minor = 0): boolean {
    const [, first = "0", second = "0"] = /(\d+)\.(\d+)/.exec(version) ?? [];
    return Number(first) > major || (Number(first) === major && Number(second) >= minor);
}
