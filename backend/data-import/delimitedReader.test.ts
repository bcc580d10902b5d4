/*
 * Checks that DelimitedReader finds the same rows in a text however the text is cut into pieces.
 * Each entry of a table has a text and the rows expected from it, and a helper feeds the pieces to
 * a new reader and records its callbacks in order. Complete rows and broken ones go into the same
 * list, so their order is checked too.
 */
import { expect, test } from "vitest";
import { DelimitedReader } from "./delimitedReader.ts";
import type { BrokenRow, FileRow } from "./fileRow.ts";

type Found = [line: number, ...values: (string | null)[]] | { broken: number };

function read(pieces: string[], delimiter: string): Found[] {
    const found: Found[] = [];
    const reader = new DelimitedReader(delimiter, {
        // The values are copied at once because the reader fills the same row object again for the
        // next row.
        row: (row: FileRow) => found.push([row.line, ...Array.from({ length: row.count }, (_, column) => row.value(column))]),
        broken: ({ line }: BrokenRow) => found.push({ broken: line }),
    });
    pieces.forEach((piece) => reader.write(piece));
    // Without this, a last row without a line end would be missing, as would rows still waiting
    // for the rest to reach twice its length.
    reader.end();
    return found;
}

/**
 * The delimiter is a comma unless an entry names another.
 */
const files: [what: string, text: string, rows: Found[], delimiter?: string][] = [
    ["no rows", "", []],
    [
        "no line end behind the last row",
        "a,b\n1,2",
        [
            [1, "a", "b"],
            [2, "1", "2"],
        ],
    ],
    [
        "nothing, and an empty text",
        'a,,""\n,\n',
        [
            [1, "a", null, ""],
            [2, null, null],
        ],
    ],
    [
        "a delimiter at the very end",
        "a,b\n1,",
        [
            [1, "a", "b"],
            [2, "1", null],
        ],
    ],
    [
        "quotes, doubled ones and line ends in values",
        '"say ""hi""","a\r\nb\n\nc"\nx,y',
        [
            [1, 'say "hi"', "a\r\nb\n\nc"],
            [5, "x", "y"],
        ],
    ],
    [
        "blanks before quotes, and before other values",
        '1, "a, b",  "c"\n "2", d, \n',
        [
            [1, "1", "a, b", "c"],
            [2, "2", " d", " "],
        ],
    ],
    ["only quotes", '"""",""""""\n', [[1, '"', '""']]],
    ["quotes inside of a plain value", 'a "b" c,5"\n', [[1, 'a "b" c', '5"']]],
    ["something behind the closing quote", '"a" ,"5" pipe,"x" and "y"\n', [[1, "a", '"5" pipe', '"x" and "y"']]],
    [
        "a quote that is never closed before one within a value",
        'x,"great\ny,5" pipe\nz,1\n',
        [{ broken: 1 }, [2, "y", '5" pipe'], [3, "z", "1"]],
    ],
    ["several quoted words", '"x"; "y"\n', [[1, '"x"; "y"']]],
    ["quotes that aren't doubled", '"a 5" pipe","x" y"\n', [[1, 'a 5" pipe', 'x" y']]],
    [
        "quotes that are never closed before others",
        'x,"1\n"3",4\ny,"5\n6,"7"\n',
        [{ broken: 1 }, [2, "3", "4"], { broken: 3 }, [4, "6", "7"]],
    ],
    [
        "texts that Excel must not change, and real formulas",
        '="007","=""+49 30""","=""a """"b"""", c""",="say ""x""",="a"&"b",=1+2,"=""a""&""b"""\n',
        [[1, "007", "+49 30", 'a "b", c', 'say "x"', '="a"&"b"', "=1+2", '="a"&"b"']],
    ],
    [
        "all ways to end a line",
        "1,a\r\n2,b\r3,c\n\n4,d\r\r\n",
        [
            [1, "1", "a"],
            [2, "2", "b"],
            [3, "3", "c"],
            [4, null],
            [5, "4", "d"],
            [6, null],
        ],
    ],
    [
        "rows of different lengths",
        "a,b\n1\n1,2,3\n",
        [
            [1, "a", "b"],
            [2, "1"],
            [3, "1", "2", "3"],
        ],
    ],
    ["a quote that is never closed", 'a,b\nx,"1\n3,4\n5,6', [[1, "a", "b"], { broken: 2 }, [3, "3", "4"], [4, "5", "6"]]],
    ["a delimiter of two characters", 'a||b|c||"||"\n', [[1, "a", "b|c", "||"]], "||"],
    ["tabs and letters beyond all planes", 'Zoë\t"😀"\t数\n', [[1, "Zoë", "😀", "数"]], "\t"],
];

test.each(files)("%s", (_, text, rows, delimiter = ",") => {
    expect(read([text], delimiter)).toEqual(rows);
    // Both ends are included, so one piece may be empty. In "1,a\r\n2,b", cut 4 separates "\r"
    // from "\n", which must not add an empty row.
    for (let cut = 0; cut <= text.length; cut++) {
        expect(read([text.slice(0, cut), text.slice(cut)], delimiter)).toEqual(rows);
    }
    // Spreading keeps "😀" whole, while the cuts above also split it into its two UTF-16 units. An
    // empty text gives no pieces here, so only the end is read.
    expect(read([...text], delimiter)).toEqual(rows);
});
