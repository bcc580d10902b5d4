/*
 * Compares `textSha1Hex` with the digests of Node's crypto module.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { textSha1Hex } from "./textSha1.ts";

test("digests of texts of any length are the same as the platform's", () => {
    // Lengths 0 to 129 include 55 to 56 and 119 to 120, where the padding starts to need another
    // block. The last text is half of a surrogate pair.
    const texts = [...Array.from({ length: 130 }, (_, length) => "a".repeat(length)), "naïve 表 😀", "\uD800"];
    expect(texts.map(textSha1Hex)).toEqual(texts.map((text) => createHash("sha1").update(text).digest("hex")));
});
