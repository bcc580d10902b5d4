import type { Cell } from "./engineSession.ts";

/** Many whole values in one piece, which costs next to nothing on its way to the window and on to a worker. */
export interface PackedValues {
    /** One behind the other, texts in UTF-8. */
    bytes: Uint8Array;
    /** How many bytes each has; null for NULL. */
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

/** The values as views of their bytes; texts when they are said to be. */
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
