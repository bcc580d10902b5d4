import type { CanonicalType } from "../cross-engine/canonicalType.ts";

const day = 86_400_000;
const lastDay = Date.UTC(9999, 11, 31);
/** Oracle rounds longer numbers in a statement, so those of several rows would be equal. */
const mostDigits = 38;

/** A temporary value that most likely no row has. `number` makes it different for each row. Undefined for types with too few values. */
export function placeholder(type: CanonicalType, number: number): string | undefined {
    switch (type.kind) {
        case "integer":
            return String(2n ** BigInt(type.unsigned ? type.bits : type.bits - 1) - 1n - BigInt(number));
        case "decimal":
            return String(10n ** BigInt(Math.min(mostDigits, (type.precision ?? 15) - (type.scale ?? 0))) - BigInt(number));
        case "float":
            return String(2 ** 24 - number);
        case "text":
            return `~${number.toString(36)}`;
        case "uuid":
            return `ffffffff-ffff-4fff-bfff-${number.toString(16).padStart(12, "0")}`;
        case "date":
            return new Date(lastDay - number * day).toISOString().slice(0, 10);
        case "timestamp":
            // Some types end in 2038.
            return new Date((type.endsIn2038 ? 2 ** 31 * 1000 : lastDay) - number * 1000).toISOString().slice(0, 19).replace("T", " ");
        default:
            return undefined;
    }
}
