/*
 * Decodes the hex values of each producer and compares their text with the key.
 */
import { describe, expect, test } from "vitest";
import { ewkt, producedValues } from "./testValues.ts";

describe.each(Object.entries(producedValues))("values of %s", (_, { decode, values }) => {
    test.each(Object.entries(values))("%s", (text, hex) => {
        expect(ewkt(decode(Buffer.from(hex, "hex")))).toBe(text);
    });
});
