/** Attribute values stay texts: a `hobtid` has more digits than a number holds. */
export type XmlAttributes = ReadonlyMap<string, string>;

export const readTextAttribute = (value: string | undefined): string | undefined => value?.trim() || undefined;

export function readIntAttribute(value: string | undefined): number | undefined {
    const digits = value?.trim() ?? "";
    const number = /^-?\d+$/.test(digits) ? Number(digits) : Number.NaN;
    return Number.isSafeInteger(number) ? number : undefined;
}
