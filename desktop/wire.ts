// Turns a plain value into bytes and back: the length of a JSON text, the text, and then the binary values. Values that JSON can't express
// are objects in the text with the single key "$".

type Mark = ["bytes", start: number, length: number] | ["date" | "bigint" | "number" | "undefined", text: string];

const lengthBytes = 4;
/**
 * Matches "$", "$$" and so on, but not "$x", which can't be mistaken for a mark.
 */
const isMarkKey = (key: string): boolean => /^\$+$/.test(key);

function mark(mark: Mark): { $: Mark } {
    return { $: mark };
}

/**
 * The text is made first, since `replace` collects the binary values and their total length on the
 * way. For two bytes, 1 and 2, it is `[{"$":["bytes",0,2]}]`, 21 bytes long, so the message takes
 * 4 + 21 + 2 = 27.
 */
export function encode(value: unknown): Uint8Array<ArrayBuffer> {
    const binaries: Uint8Array[] = [];
    let binaryLength = 0;

    function replace(this: unknown, key: string, converted: unknown): unknown {
        // `converted` has been through toJSON already, which turns dates and buffers into something else.
        const original = (this as Record<string, unknown>)[key];
        switch (typeof original) {
            case "bigint":
                return mark(["bigint", String(original)]);
            case "number":
                // JSON would write -0 as 0, and NaN and the infinities as null. `String(-0)` is
                // "0", too, so the sign is spelled out.
                return Number.isFinite(original) && !Object.is(original, -0)
                    ? original
                    : mark(["number", Object.is(original, -0) ? "-0" : String(original)]);
            case "undefined":
                // In an array JSON would write null, so a mark keeps the place. In an object the
                // key is left out and is missing on arrival.
                return Array.isArray(this) ? mark(["undefined", ""]) : undefined;
            case "object":
                break;
            default:
                return converted;
        }
        if (original instanceof Date) {
            // As text, even an invalid date survives: "NaN" becomes NaN again, and that an invalid
            // date.
            return mark(["date", String(original.getTime())]);
        }
        if (ArrayBuffer.isView(original)) {
            const start = binaryLength;
            // Covers just the view's part of its buffer. The kind of view isn't recorded, so a
            // Float64Array arrives as a Uint8Array.
            binaries.push(new Uint8Array(original.buffer, original.byteOffset, original.byteLength));
            binaryLength += original.byteLength;
            return mark(["bytes", start, original.byteLength]);
        }
        if (original instanceof Map || original instanceof Set || original instanceof ArrayBuffer) {
            // JSON would write each of these as {} and lose the contents without an error.
            throw new TypeError(
                `A ${original.constructor.name} can't be sent between the window and the back end; send an array or a Uint8Array.`,
            );
        }
        if (original && !Array.isArray(original) && Object.keys(original).some(isMarkKey)) {
            // A key made only of "$" gets one more, so `{ $: 5 }` travels as `{ $$: 5 }` and isn't
            // taken for a mark.
            return Object.fromEntries(Object.entries(original).map(([key, held]) => [isMarkKey(key) ? `$${key}` : key, held]));
        }
        return converted;
    }

    // The array around the value lets a bare `undefined` be marked like any other element; by
    // itself it would yield no text at all.
    const text = new TextEncoder().encode(JSON.stringify([value], replace));
    const message = new Uint8Array(lengthBytes + text.length + binaryLength);
    new DataView(message.buffer).setUint32(0, text.length);
    message.set(text, lengthBytes);
    let at = lengthBytes + text.length;
    for (const binary of binaries) {
        message.set(binary, at);
        at += binary.length;
    }
    return message;
}

/** The binary values of the result are views of the message. */
export function decode(message: Uint8Array): unknown {
    const textLength = new DataView(message.buffer, message.byteOffset, message.byteLength).getUint32(0);
    const binaries = message.subarray(lengthBytes + textLength);

    const unmark = (mark: Mark): unknown => {
        switch (mark[0]) {
            case "bytes":
                // The start counts from the end of the text, not from the beginning of the
                // message.
                return binaries.subarray(mark[1], mark[1] + mark[2]);
            case "date":
                return new Date(Number(mark[1]));
            case "bigint":
                return BigInt(mark[1]);
            case "number":
                return Number(mark[1]);
            case "undefined":
                return undefined;
        }
    };
    const restore = (value: unknown): unknown => {
        if (typeof value !== "object" || value === null) {
            return value;
        }
        if (Array.isArray(value)) {
            for (const [index, held] of value.entries()) {
                value[index] = restore(held);
            }
            return value;
        }
        const held = value as Record<string, unknown>;
        // `encode` lengthens such keys of the sender's own, so a single "$" is a mark. Its content
        // is read as it stands, without `restore`.
        if (Object.hasOwn(held, "$")) {
            return unmark(held.$ as Mark);
        }
        for (const key of Object.keys(held)) {
            const restored = restore(held[key]);
            if (isMarkKey(key)) {
                delete held[key];
                held[key.slice(1)] = restored;
            } else if (restored !== held[key]) {
                // Objects and arrays are restored in place and come back as themselves, so only a
                // mark leads to an assignment here.
                held[key] = restored;
            }
        }
        return held;
    };
    return (restore(JSON.parse(new TextDecoder().decode(message.subarray(lengthBytes, lengthBytes + textLength)))) as unknown[])[0];
}
