/*
 * Checks that `decode` undoes `encode`, that binary values bring only their own bytes, and that
 * unsupported collections are refused.
 */
import { expect, test } from "vitest";
import { decode, encode } from "./wire.ts";

const values: unknown[] = [
    null,
    undefined,
    "",
    "Grüße 🐘",
    0,
    -0,
    1.5,
    NaN,
    Infinity,
    -Infinity,
    2n ** 80n,
    -1n,
    new Date("2024-02-29T12:00:00.123Z"),
    new Date(NaN),
    new Uint8Array(),
    new Uint8Array([0, 255, 36]),
    [1, undefined, [new Uint8Array([1]), new Uint8Array([2, 3])]],
    {
        rows: [
            [1n, null],
            [new Date(0), "x"],
        ],
    },
    { $: ["date", "0"], $$: 1, $x: 2n },
    JSON.parse('{"__proto__": {"a": 1}, "constructor": 2}'),
];

test("every value arrives unchanged", () => {
    // In one message the binary values lie behind each other, so later ones start beyond 0; sent
    // singly, each starts at 0.
    expect(decode(encode(values))).toStrictEqual(values);
    for (const value of values) {
        expect(decode(encode(value))).toStrictEqual(value);
    }
});

test("a view sends only its own bytes, and a message can be part of a larger buffer", () => {
    const bytes = new Uint8Array([9, 1, 2, 9]).subarray(1, 3);
    const message = encode({ bytes });
    const larger = new Uint8Array(message.length + 7);
    // The message now begins at byte 7 of its buffer, so a `decode` that ignored `byteOffset`
    // would read the length from the zeros before it.
    larger.set(message, 7);
    expect(decode(larger.subarray(7))).toEqual({ bytes: new Uint8Array([1, 2]) });
});

test("values that would arrive empty are refused", () => {
    expect(() => encode({ found: new Map([[1, 2]]) })).toThrow("A Map can't be sent");
});
