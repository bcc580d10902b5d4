/*
 * Checks that `cellsOf` reverses `lineText` for awkward values, and how it reads text that
 * `lineText` wouldn't write.
 */
import { expect, test } from "vitest";
import { cellsOf, lineText } from "./copiedText.ts";

test("copied cells are pasted unchanged, with NULL distinct from an empty text", () => {
    const values = [
        null,
        "",
        "a",
        " b ",
        '"',
        '""',
        'say "no"',
        '"quoted"',
        "a\tb",
        "two\nlines",
        "two\r\nlines",
        "\r",
        "NULL",
        "0012",
        "'",
        "\t",
    ];
    for (let round = 0; round < 500; round++) {
        // At least two columns, because a last row of one NULL is an empty line, which `cellsOf`
        // drops.
        const rows = Array.from({ length: 1 + (round % 4) }, (_, row) =>
            Array.from({ length: 2 + (round % 3) }, (_, column) => values[(round * 7 + row * 5 + column * 3) % values.length]!),
        );
        const text = rows.map(lineText).join("\n");
        expect(cellsOf(text), JSON.stringify(text)).toEqual(rows);
    }
});

test("text copied in other programs can be pasted", () => {
    expect(cellsOf("a\tb\r\n1\t2\r\n")).toEqual([
        ["a", "b"],
        ["1", "2"],
    ]);
    // Quotation marks only count if the closing one ends the cell; otherwise they stay in the
    // value.
    expect(cellsOf('"an open one\t5')).toEqual([['"an open one', "5"]]);
    expect(cellsOf('"a"b\t5')).toEqual([['"a"b', "5"]]);
    // The only row is kept, even if empty.
    expect(cellsOf("")).toEqual([[null]]);
});
