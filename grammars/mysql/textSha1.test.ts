import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { textSha1Hex } from "./textSha1.ts";

test("digests texts of every length like the platform", () => {
    const texts = [...Array.from({ length: 130 }, (_, length) => "a".repeat(length)), "naïve 表 😀", "\uD800"];
    expect(texts.map(textSha1Hex)).toEqual(texts.map((text) => createHash("sha1").update(text).digest("hex")));
});
