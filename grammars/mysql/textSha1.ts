/**
 * Calculates SHA-1 in plain synchronous code. A text becomes UTF-8 bytes, `pad` fills them up to
 * whole blocks of 64 bytes, and each block is mixed in 80 steps into five words that carry over to
 * the next block. The blocks must therefore be taken in order.
 */
const initialWords = [0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0];

/**
 * The unsigned shift brings in zeros from the left; a signed one would spoil the result for words
 * with the top bit set.
 */
const rotate = (word: number, bits: number): number => (word << bits) | (word >>> (32 - bits));

function utf8(text: string): number[] {
    // `encodeURIComponent` throws on half a surrogate pair, so each becomes the replacement
    // character first. Complete pairs don't match, thanks to the `u` flag.
    const escaped = encodeURIComponent(text.replace(/\p{Surrogate}/gu, "\uFFFD"));
    return Array.from(escaped.matchAll(/%(..)|./g), ([character, hex]) => (hex ? Number.parseInt(hex, 16) : character.charCodeAt(0)));
}

/** The bytes, a single 1 bit, zeros up to a full block, and the number of bits in the last eight bytes. */
function pad(bytes: number[]): DataView {
    // The marker byte and the length need 9 bytes: 55 bytes of text fit into one block of 64, but
    // 56 need two.
    const message = new Uint8Array(Math.ceil((bytes.length + 9) / 64) * 64);
    message.set(bytes);
    message[bytes.length] = 0x80;
    const view = new DataView(message.buffer);
    view.setUint32(message.length - 8, Math.floor((bytes.length * 8) / 2 ** 32));
    // `setUint32` keeps the low 32 bits, and the line before stores the rest.
    view.setUint32(message.length - 4, bytes.length * 8);
    return view;
}

function mix(step: number, b: number, c: number, d: number): number {
    switch (Math.floor(step / 20)) {
        case 0:
            return ((b & c) | (~b & d)) + 0x5a827999;
        case 1:
            return (b ^ c ^ d) + 0x6ed9eba1;
        case 2:
            return ((b & c) | (b & d) | (c & d)) + 0x8f1bbcdc;
        default:
            return (b ^ c ^ d) + 0xca62c1d6;
    }
}

/** The SHA-1 digest of a text's UTF-8 bytes in 40 hexadecimal digits. */
export function textSha1Hex(text: string): string {
    const message = pad(utf8(text));
    const hash = new Uint32Array(initialWords);
    const schedule = new Uint32Array(80);
    for (let block = 0; block < message.byteLength; block += 64) {
        let [a, b, c, d, e] = hash as unknown as [number, number, number, number, number];
        for (let step = 0; step < 80; step += 1) {
            schedule[step] =
                step < 16
                    ? message.getUint32(block + step * 4)
                    : rotate(schedule[step - 3]! ^ schedule[step - 8]! ^ schedule[step - 14]! ^ schedule[step - 16]!, 1);
            // The sum is far below 2 ** 53 and so still exact when `| 0` cuts it to 32 bits.
            const next = (rotate(a, 5) + mix(step, b, c, d) + e + schedule[step]!) | 0;
            [a, b, c, d, e] = [next, a, rotate(b, 30), c, d];
        }
        for (const [index, word] of [a, b, c, d, e].entries()) {
            // The typed array wraps each sum to 32 bits by itself.
            hash[index]! += word;
        }
    }
    // Without the padding, a word with leading zeros would shorten the digest.
    return Array.from(hash, (word) => word.toString(16).padStart(8, "0")).join("");
}
