const digits = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, "0"));

export function hexadecimal(bytes: Uint8Array, between = ""): string {
    return Array.from(bytes, (byte) => digits[byte]!).join(between);
}
