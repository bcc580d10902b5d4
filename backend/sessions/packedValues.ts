import type { Cell } from "./engineSession.ts";

/** Many complete values in one block of bytes, which is cheap to send to the window and on to a worker. */
export interface PackedValues {
    /** The values, one after the other; texts are in UTF-8. */
    bytes: Uint8Array;
    /** The length of each value in bytes; null for NULL. */
    lengths: (number | null)[];
}

export function packValues(values: readonly Cell[]): PackedValues {
    const encoder = new TextEncoder();
    const parts = values.map((value) => (typeof value === "string" ? encoder.encode(value) : value));
    const lengths = parts.map((part) => (part ? part.length : null));
    const bytes = new Uint8Array(lengths.reduce<number>((sum, length) => sum + (length ?? 0), 0));
    let at = 0;
    for (const part of parts) {
        if (part) {
            bytes.set(part, at);
            at += part.length;
        }
    }
    return { bytes, lengths };
}

/** Returns the values as views of their bytes, or as strings if they are texts. */
export function unpackValues({ bytes, lengths }: PackedValues, areTexts: boolean): Cell[] {
    const decoder = new TextDecoder();
    let at = 0;
    return lengths.map((length) => {
        if (length === null) {
            return null;
        }
        const part = bytes.subarray(at, (at += length));
        return areTexts ? decoder.decode(part) : part;
    });
}
