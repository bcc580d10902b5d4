/**
 * Converts bytes to lowercase hexadecimal text and back, with a table of all 256 digit pairs for
 * the first direction.
 */
const digits = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

export function hexadecimal(bytes: Uint8Array, between = ""): string {
    return Array.from(bytes, (byte) => digits[byte]!).join(between);
}

/**
 * Setting bit 32 turns capital letters into small ones: "F" is 70, becomes 102, and gives 15.
 */
const valueOf = (code: number): number => (code < 58 ? code - 48 : (code | 32) - 87);

/** Converts hexadecimal digits to bytes. */
export function bytesIn(text: string): Uint8Array<ArrayBuffer> {
    const bytes = new Uint8Array(text.length / 2);
    for (let at = 0; at < bytes.length; at++) {
        bytes[at] = valueOf(text.charCodeAt(at * 2)) * 16 + valueOf(text.charCodeAt(at * 2 + 1));
    }
    return bytes;
}
