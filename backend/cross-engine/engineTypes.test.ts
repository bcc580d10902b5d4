/*
 * Checks the type translations of all engines with the types and values in realTypes. Each type
 * goes to its canonical form and back within its own engine, then to every engine as a target, and
 * holds decides whether each value still has room. A target type is judged by its own canonical
 * reading, so the second test depends on both directions of the target.
 */
import { describe, expect, test } from "vitest";
import { engineIds } from "../../language/engines.ts";
import { realTypes } from "../../tools/realTypes.ts";
import type { CanonicalType } from "./canonicalType.ts";
import { engineTypes } from "./engineTypes.ts";

/** For each server, the first version that has all of the types. */
const versions = { mssql: "17.0.1000.7", mysql: "11.4.2-MariaDB", oracle: "23.4.0.24.05", pgsql: "18.4", sqlite: "3.50" };

/**
 * Trailing zeros don't count: "10:00:00.1200" has two decimal places, and a text without a point
 * has none.
 */
const isFraction = (text: string, digits = Infinity): boolean => (/\.(\d+?)0*(?![\d])/.exec(text)?.[1]?.length ?? 0) <= digits;

/**
 * Without a scale, zeros at both ends are ignored, so "0.0012" and "1200" both need a precision of
 * 2. With precision 5 and scale 2, three digits may stand before the point and two after it. The
 * text has to be in plain decimal notation: "1e5" doesn't match, and the destructuring throws.
 */
function fitsNumber(text: string, precision = Infinity, scale?: number): boolean {
    const [, whole = "", fraction = ""] = /^-?0*(\d*)\.?(\d*?)0*$/.exec(text)!;
    return scale === undefined
        ? `${whole}${fraction}`.replaceAll(/^0+|0+$/g, "").length <= precision
        : fraction.length <= scale && whole.length <= precision - scale;
}

/** Whether a value of `kind` fits the type from the server's point of view. */
function holds(type: CanonicalType, value: string, kind: CanonicalType["kind"]): boolean {
    switch (type.kind) {
        case "text": {
            const { length = Infinity, unit } = type;
            const lengths = { utf8: Buffer.byteLength(value), utf16: value.length, character: [...value].length };
            return lengths[unit ?? "character"] <= length;
        }
        case "integer": {
            if (kind === "boolean") {
                return true;
            }
            // The upper bound is exclusive: 8 signed bits hold 127 but not 128. The 64-bit limits
            // need BigInt because a number can't hold them exactly.
            const [least, most] = type.unsigned
                ? [0n, 2n ** BigInt(type.bits)]
                : [-(2n ** BigInt(type.bits - 1)), 2n ** BigInt(type.bits - 1)];
            return /^-?\d+$/.test(value) && BigInt(value) >= least && BigInt(value) < most;
        }
        case "decimal":
            return kind === "boolean" || fitsNumber(value, type.precision, type.scale);
        case "float":
            return kind === "float" && (type.bits === 64 || Math.abs(Number(value)) < 3.5e38);
        case "binary":
            return kind === "binary" && value.length / 2 <= (type.length ?? Infinity);
        case "time":
            // An offset is a sign between two digits, so the minus of "-12:30:00" doesn't count as
            // one.
            return (
                kind === "time"
                && isFraction(value, type.digits)
                && (type.isDuration || Math.abs(Number.parseInt(value, 10)) < 25)
                && !/\d[+-]\d/.test(value) === !type.hasZone
            );
        case "timestamp": {
            const year = Number(value.slice(0, 4));
            // The sign has to follow the seconds, or the hyphens of the date would pass for an
            // offset.
            const hasZone = /:\d\d(?:\.\d+)? ?[+-]\d/.test(value);
            return (
                isFraction(value, type.digits)
                && hasZone === (type.hasZone ?? false)
                && (!type.endsIn2038 || (year >= 1970 && year <= 2038))
            );
        }
        case "enum":
            return type.values.includes(value);
        case "interval":
            return kind === "interval" || kind === "time";
        case "boolean":
        case "date":
        case "uuid":
        case "json":
        case "xml":
        case "spatial":
        case "other":
            return kind === type.kind;
    }
}

describe.each(engineIds)("the types of %s", (engine) => {
    test.each(realTypes[engine])("$type comes back unchanged or wider", ({ type, back = type, values }) => {
        const canonical = engineTypes[engine].toCanonical(type);
        expect(engineTypes[engine].fromCanonical(canonical, versions[engine])).toBe(back);
        expect(values.filter((value) => !holds(canonical, value, canonical.kind))).toEqual([]);
    });

    test.each(engineIds)("all values fit into %s, old or new", (other) => {
        const lost = realTypes[engine].flatMap(({ type, values }) =>
            ["", versions[other]].flatMap((version) => {
                // The kind stays that of the source while the type becomes the target's, so a
                // decimal that lands in a float column counts as lost.
                const canonical = engineTypes[engine].toCanonical(type);
                const there = engineTypes[other].fromCanonical(canonical, version);
                const held = engineTypes[other].toCanonical(there);
                return values
                    .filter((value) => !holds(held, value, canonical.kind))
                    .map((value) => `${type} -> ${there}: ${value.slice(0, 50)}`);
            }),
        );
        expect(lost).toEqual([]);
    });
});
