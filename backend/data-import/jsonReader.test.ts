/*
 * Checks that `JsonReader` finds the same names and rows however the text is cut into pieces, and
 * that `listWithin` finds the list of rows in an outer object. `read` collects what the reader
 * reports, and the table `files` pairs each text with the names and rows expected from it. Two
 * further tests cover an error that ends the reading and a text that is cut off.
 */
import { expect, test } from "vitest";
import { JsonReader, listWithin } from "./jsonReader.ts";

interface Found {
    names: string[];
    /**
     * A row is as long as the number of names known when it was read, so earlier rows can be
     * shorter than later ones. `broken` has the object's number, not a line of the text.
     */
    rows: ((string | null)[] | { broken: number })[];
}

/**
 * `whole` is the text for `listWithin`, which needs more than the first piece to find the list.
 * The values are copied within the callback because the reader uses one row object for all rows.
 */
function read(pieces: string[], whole: string): Found {
    const rows: Found["rows"] = [];
    const reader = new JsonReader([], listWithin(whole), {
        row: (row) => rows.push(Array.from({ length: row.count }, (_, column) => row.value(column))),
        broken: ({ line }) => rows.push({ broken: line }),
    });
    pieces.forEach((piece) => reader.write(piece));
    reader.end();
    return { names: reader.names, rows };
}

const files: [what: string, text: string, names: string, rows: Found["rows"]][] = [
    ["an empty list", " [ ] ", "", []],
    [
        "big numbers and nested values as they were written",
        '[{"id": 12345678901234567890, "at": [1.10, {"a": "]}"}]},\n {"id":1e400,"at":{"b" : null}}]',
        "id at",
        [
            ["12345678901234567890", '[1.10, {"a": "]}"}]'],
            ["1e400", '{"b" : null}'],
        ],
    ],
    [
        "escapes, and a backslash at the end",
        String.raw`[{"a":"say \"hi\"\n","b":"c:\\"},{"a":"\ud83d\ude00\u00eb","b":"😀"}]`,
        "a b",
        [
            ['say "hi"\n', "c:\\"],
            ["😀ë", "😀"],
        ],
    ],
    [
        "members in another order, missing and new ones, null and an empty text",
        '[{"a":1,"b":true},{"b":false,"a":null},{"c":""},{}]',
        "a b c",
        [
            ["1", "true"],
            [null, "false"],
            [null, null, ""],
            [null, null, null],
        ],
    ],
    ["an object for each line", '{"a":1}\n{"a":2}\r\n\n{"a":3}', "a", [["1"], ["2"], ["3"]]],
    ["lines that are no objects", '{"a":1}\n{"a":\n[2]\n{"a":3}', "a", [["1"], { broken: 2 }, { broken: 3 }, ["3"]]],
    ["an object with the list in it", '{"count": 2, "tags": ["a"], "rows": [{"a":1},{"a":2}], "next": null}', "a", [["1"], ["2"]]],
    [
        "other nested values around the list",
        '{"of": {"rows": [{"a":0}], "b": "]}\\""}, "rows": [{"a":1}], "more": [[{"a":8}], "}]"]}',
        "a",
        [["1"]],
    ],
    [
        "a list in an object in another one",
        '{"head": {"of": {}}, "d": {"count": 2, "rows": [{"a":1},{"a":2}], "next": {"rows": [{"a":3}]}}, "rows": {}}',
        "a",
        [["1"], ["2"]],
    ],
    ["a single object with a list in another one", '{"a":1,"b":{"c":[{"d":2}]}}', "a b", [["1", '{"c":[{"d":2}]}']]],
    ["a single object with two lists", '{"a":[{"x":1}],"b":[{"x":2}]}', "a b", [['[{"x":1}]', '[{"x":2}]']]],
    ["lists and lines one behind the other", '[{"a":1}]\n[{"a":2}] {"a":3}', "a", [["1"], ["2"], ["3"]]],
    [
        "an escape that means nothing, and a line end without one",
        '[{"a":"c:\\data"},{"a":"x\n\\u12"},{"a":"x\n\\ty"}]',
        "a",
        [{ broken: 1 }, { broken: 2 }, ["x\n\ty"]],
    ],
    ["a list that ends too early", '[{"a":1},{"a":', "a", [["1"], { broken: 2 }]],
];

test.each(files)("%s", (_, text, names, rows) => {
    // Splitting an empty text would give one empty name instead of none.
    const found = { names: names === "" ? [] : names.split(" "), rows };
    expect(read([text], text)).toEqual(found);
    // Includes both ends, so one piece is empty at the first and last cut. Cuts also fall within
    // escapes, numbers and the two halves of an emoji.
    for (let cut = 0; cut <= text.length; cut++) {
        expect(read([text.slice(0, cut), text.slice(cut)], text)).toEqual(found);
    }
    // Spreading splits by code points, so an emoji stays whole here. With such small pieces the
    // reader waits until its unread text has doubled before it tries again.
    expect(read([...text], text)).toEqual(found);
});

test("an error in the middle of a list is reported with its place, since nothing after it can be found", () => {
    // In a list, the reader can't resume at the next line as it does with an object per line, so
    // it throws. The expected text is only part of the message, which quotes up to 60 characters
    // from the faulty object on.
    expect(() => read(['[{"a":1},{"a" 2},{"a":3}]'], "")).toThrow(
        "Object 2 isn't valid JSON, so the ones after it can't be found. It begins with {\"a\" 2}",
    );
});

test("the beginning of a dictionary of objects with lists isn't taken for one of them", () => {
    // "eva" and "tom" each lead to a list named "orders". Two candidates are ambiguous, so the
    // result is undefined, although the text ends within "ana".
    expect(listWithin('{"eva":{"orders":[{"id":1}]},"tom":{"orders":[{"id":2}]},"ana":{"ord')).toBeUndefined();
});
