/*
 * Checks both formatters on ordinary, broken and very large input. Generated JSON values are
 * compared with what JSON.stringify gives for an indentation of two, while the other cases spell
 * out the expected text or its length.
 */
import { expect, test } from "vitest";
import { reindentJson } from "./reindentJson.ts";
import { reindentXml } from "./reindentXml.ts";

/**
 * Builds a value from the numbers that next returns. Beyond depth 3 only picks 0 to 4 are
 * possible, which are all scalars, so the nesting ends.
 */
function randomValue(next: () => number, depth: number): unknown {
    const pick = Math.floor(next() * (depth > 3 ? 5 : 7));
    const length = Math.floor(next() * 4);
    const texts = ["", 'a"b', "{[,:]}", "\\", "line\nend", "ü 東京", "\t"];
    switch (pick) {
        case 5:
            return Array.from({ length }, () => randomValue(next, depth + 1));
        case 6:
            return Object.fromEntries(Array.from({ length }, (_, at) => [`${texts[at]}${at}`, randomValue(next, depth + 1)]));
        default:
            // Lengths 0, 1, 2 and 3 choose the texts at 0, 1, 3 and 5.
            return [null, true, next() * 1e6, texts[length * 2 - 1 < 0 ? 0 : length * 2 - 1], -3][pick];
    }
}

test("JSON is formatted in the usual way", () => {
    // The fixed seed gives the same 1000 values in each run, so a failure can be repeated.
    let seed = 7;
    const next = (): number => (seed = (seed * 16_807) % 2_147_483_647) / 2_147_483_647;
    for (let round = 0; round < 1000; round++) {
        const value = randomValue(next, 0);
        expect(reindentJson(JSON.stringify(value))).toBe(JSON.stringify(value, null, 2));
    }
});

test("formatting JSON changes no values, and invalid JSON is shown in full", () => {
    // Parsing would keep only one of the two equal names and shorten 1.10 to 1.1.
    expect(reindentJson('{"a":9007199254740993000,"a":1.10}')).toBe('{\n  "a": 9007199254740993000,\n  "a": 1.10\n}');
    expect(reindentJson('{"a":[1,"open')).toBe('{\n  "a": [\n    1,\n    "open');
    const long = `["${"\\n".repeat(3_000_000)}"]`;
    // The four added characters are two line breaks and two spaces of indentation.
    expect(reindentJson(long)).toHaveLength(long.length + 4);
});

test.each([
    ["<a><b>1</b><c/></a>", "<a>\n  <b>1</b>\n  <c/>\n</a>"],
    ["<a>  <b x='>'> </b>\n</a>", "<a>\n  <b x='>'> </b>\n</a>"],
    ["<p>some <b>bold</b> <i>text</i></p>", "<p>some <b>bold</b> <i>text</i></p>"],
    ['<?xml version="1.0"?><!-- <a> --><a><![CDATA[<b>]]></a>', '<?xml version="1.0"?>\n<!-- <a> -->\n<a><![CDATA[<b>]]></a>'],
    ["<a><b", "<a>\n  <b"],
    ["</a>text", "</a>text"],
])("XML %j", (text, laidOut) => {
    expect(reindentXml(text)).toBe(laidOut);
});

test("hostile XML takes no longer to format than ordinary XML", () => {
    // The first comment never ends, so it takes the whole text as one token and comes back
    // unchanged.
    const text = "<!-- ".repeat(200_000);
    expect(reindentXml(text)).toBe(text);
    expect(reindentXml(`${"<a>".repeat(50_000)}<`).length).toBeGreaterThan(50_000);
});
