/*
 * Checks how an answer's text becomes blocks, and how the text within a block becomes pieces with
 * a look. Blocks are compared as whole structures, and pieces through a short notation made by
 * `looks`.
 */
import { expect, test } from "vitest";
import { blocksOf, piecesOf, type Block } from "./markdown.ts";

test("an answer is formatted as intended, even while it is being written", () => {
    // Some cases are texts cut off while they are written: a code block without an end still
    // counts as code, and "a | b" without a line of dashes stays a paragraph. Code inside a list
    // item splits the list, and the second part keeps its number: start 1 plus position 1 gives
    // first: 2.
    const cases: [text: string, blocks: Block[]][] = [
        [
            "# Orders\nOne\ntwo\n\nthree",
            [
                { kind: "heading", text: "Orders" },
                { kind: "paragraph", text: "One\ntwo" },
                { kind: "paragraph", text: "three" },
            ],
        ],
        ["```sql\nselect 1\n", [{ kind: "code", language: "sql", text: "select 1" }]],
        [
            "~~~\n```\n~~~\nx",
            [
                { kind: "code", language: "", text: "```" },
                { kind: "paragraph", text: "x" },
            ],
        ],
        [
            "1. one\n   - in it\n2. two",
            [
                {
                    kind: "list",
                    isNumbered: true,
                    first: 1,
                    items: [
                        { text: "one", depth: 0 },
                        { text: "in it", depth: 1 },
                        { text: "two", depth: 0 },
                    ],
                },
            ],
        ],
        [
            "| a | b |\n|---|:-:|\n| 1 | x \\| y |\nend",
            [
                { kind: "table", head: ["a", "b"], rows: [["1", "x | y"]] },
                { kind: "paragraph", text: "end" },
            ],
        ],
        ["a | b\nand more", [{ kind: "paragraph", text: "a | b\nand more" }]],
        [
            "1. one\n   ```sql\n   select 1\n   ```\n2. two",
            [
                { kind: "list", isNumbered: true, first: 1, items: [{ text: "one", depth: 0 }] },
                { kind: "code", language: "sql", text: "select 1" },
                { kind: "list", isNumbered: true, first: 2, items: [{ text: "two", depth: 0 }] },
            ],
        ],
        ["> said\n\n---", [{ kind: "quote", text: "said" }, { kind: "line" }]],
    ];
    for (const [text, blocks] of cases) {
        expect(blocksOf(text)).toEqual(blocks);
    }
});

/**
 * Writes each piece as its look with the text in brackets, such as strong(all), and leaves plain
 * text bare. Line breaks and neighbouring plain pieces are simply joined.
 */
const looks = (text: string): string =>
    piecesOf(text)
        .map(({ text: piece, look }) => (look ? `${look}(${piece})` : piece))
        .join("");

test("asterisks and underscores in names and calculations are kept", () => {
    expect(looks("**all** of *it* in `a*b` and order_id_2")).toBe("strong(all) of emphasis(it) in code(a*b) and order_id_2");
    // In 2*3*4 each asterisk stands between word characters, so it is masked and can't open or
    // close emphasis.
    expect(looks("2*3*4 and count(*) * 2, select * from x where a*b")).toBe("2*3*4 and count(*) * 2, select * from x where a*b");
    // The tokenizer reads no links or pictures, so their source comes back unchanged as plain
    // text.
    expect(looks("[a link](https://example.com) ![x](https://example.com/x)")).toBe(
        "[a link](https://example.com) ![x](https://example.com/x)",
    );
});
