/** Attribute values stay texts, since a `hobtid` has too many digits for a number. */
export type XmlAttributes = ReadonlyMap<string, string>;

export const readTextAttribute = (value: string | undefined): string | undefined => value?.trim() || undefined;

export function readIntAttribute(value: string | undefined): number | undefined {
    const digits = value?.trim() ?? "";
    const number = /^-?\d+$/.test(digits) ? Number(digits) : Number.NaN;
    return Number.isSafeInteger(number) ? number : undefined;
}
