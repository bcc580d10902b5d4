/*
 * Checks how texts from a file become values for a table's columns, first one by one and then as
 * whole rows. A list of types with sample texts and results drives createValueReader directly,
 * without a file. The later tests write small CSV files into one temporary folder and read them
 * through openRowSource, with settings that are either written by hand or found by lookThrough.
 * The helpers reuse their file names, so their calls must run one after the other.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import type { FileColumn, ImportRows, LeftOutRow } from "./importTypes.ts";
import { lookThrough } from "./lookThrough.ts";
import { openRowSource } from "./rowSource.ts";
import { createValueReader } from "./valueReaders.ts";

/**
 * The folder gets a random ending, so that test runs at the same time don't share files.
 */
const folder = await mkdtemp(join(tmpdir(), "import-"));
// `recursive` is needed because the files are still in the folder.
afterAll(() => rm(folder, { recursive: true }));

/**
 * A text with what the reader must return for it: the converted text, or an object with the reason
 * for a refusal. It has the reader's own form, so both can be compared directly.
 */
type Case = [text: string, value: string | { why: string }];
const why = (why: string): { why: string } => ({ why });

/**
 * Each entry has a column type, the settings known for the column, and its cases. With precision 6
 * and scale 2, four digits may stand before the point, so 12345.00 is refused. Digits after the
 * point may go only if nothing is lost: 12.500 becomes 12.5, and 59.970000000000006 becomes 59.97
 * because the rest is a rounding error of binary numbers, but 12.345 and 0.3333333333333333 are
 * refused. The same text can depend on the settings: 1.234 is 1234 with a decimal comma, and
 * 03/04/2026 is refused while the order of day and month is unknown.
 */
const types: [type: CanonicalType, known: { dayFirst?: boolean; decimalComma?: boolean; currency?: string }, cases: Case[]][] = [
    [
        { kind: "integer", bits: 32 },
        {},
        [
            ["-12", "-12"],
            ["007", "7"],
            ["1,234", "1234"],
            ["12.0", "12"],
            ["12.5", why("Not a whole number")],
            ["12 pcs", why("Not a whole number")],
            ["free", why("Not a number")],
            ["2147483648", why("More than 2,147,483,647, the column's maximum")],
        ],
    ],
    [{ kind: "integer", bits: 8, unsigned: true }, {}, [["-1", why("Less than 0, the column's minimum")]]],
    [{ kind: "integer", bits: 64 }, {}, [["9223372036854775807", "9223372036854775807"]]],
    [
        { kind: "decimal", precision: 6, scale: 2 },
        { currency: "$" },
        [
            ["12.50", "12.50"],
            ["12.500", "12.5"],
            ["1.2345e3", "1234.5"],
            ["1.5e-1", "0.15"],
            [".5", "0.5"],
            ["12.345", why("More than 2 digits after the decimal point")],
            ["12345.00", why("More than 4 digits before the decimal point")],
            ["free", why("Not a number")],
            ["$1,234.50", "1234.50"],
            ["$8", "8"],
            ["€8", why("An amount in one of several currencies")],
            ["123-", why("Not a number")],
            ["(12.50)", "-12.50"],
            ["12.50-", "-12.50"],
            ["\u221212.50 $", "-12.50"],
            ["59.970000000000006", "59.97"],
            ["0.3333333333333333", why("More than 2 digits after the decimal point")],
            ["12%", why("Not a number")],
        ],
    ],
    [
        { kind: "decimal" },
        { decimalComma: true, currency: "€" },
        [
            ["12,50", "12.50"],
            ["1.234,5", "1234.5"],
            ["1.234", "1234"],
            ["1.234,50 €", "1234.50"],
            ["1\u00a0234,50  €", "1234.50"],
            ["12.5", why("Not a number")],
            ["123456789012345678901234,123456789", "123456789012345678901234.123456789"],
        ],
    ],
    [
        { kind: "timestamp", digits: 3 },
        { dayFirst: true },
        [
            ["2026-04-03 07:58:00", "2026-04-03 07:58:00"],
            ["03/04/2026 7:58", "2026-04-03 07:58:00"],
            ["3.4.2026, 11:05 pm", "2026-04-03 23:05:00"],
            ["3. 4. 2026 7:58", "2026-04-03 07:58:00"],
            ["2026. 04. 03. 7:58", "2026-04-03 07:58:00"],
            ["2026-04-03", "2026-04-03 00:00:00"],
            ["2026-04-03T07:58:00.1230Z", "2026-04-03 07:58:00.123"],
            ["2026-04-03T07:58:00.1234", why("More than 3 decimal places in the seconds")],
            ["2026-04-03T07:58:00+02:00", why("Has a time zone, which the column can't store")],
            ["03/14/2026", why("Not a date with a time")],
            ["2026-04-03 24:00", why("Not a date with a time")],
        ],
    ],
    [
        { kind: "integer", bits: 8, isForTruths: true },
        {},
        [
            ["TRUE", "1"],
            ["no", "0"],
            ["2", "2"],
            ["maybe", why("Not a number")],
        ],
    ],
    [
        { kind: "time", isDuration: true },
        {},
        [
            ["168:30", "168:30:00"],
            ["-0:15", "-0:15:00"],
            ["7:30", "07:30:00"],
        ],
    ],
    [
        { kind: "timestamp", hasZone: true },
        {},
        [
            ["2026-04-03 07:58:00+0530", "2026-04-03 07:58:00+05:30"],
            ["2026-04-03 07:58", "2026-04-03 07:58:00"],
        ],
    ],
    [
        { kind: "date" },
        { dayFirst: false },
        [
            ["03/04/2026", "2026-03-04"],
            ["2026-04-03 00:00:00", "2026-04-03"],
            ["2026-04-03 07:58", why("Has a time of day, which a date can't store")],
            ["20260403", "2026-04-03"],
            ["20261303", why("Not a date")],
            ["29.02.2027", why("Not a date")],
            ["03/04/26", "2026-03-04"],
            ["03.04.26", "2026-04-03"],
            ["26/04/03", why("Not a date")],
            ["3-Apr-98", "1998-04-03"],
            ["03.04.55", why("Not a date")],
            ["03.04.38", why("Not a date")],
        ],
    ],
    [{ kind: "date" }, {}, [["03/04/2026", why("Day and month could be either way round")]]],
    [
        { kind: "boolean" },
        {},
        [
            ["Yes", "true"],
            ["0", "false"],
            ["maybe", why("Neither true nor false")],
        ],
    ],
    [
        { kind: "text", length: 2 },
        {},
        [
            ["😀😀", "😀😀"],
            ["abc", why("Longer than 2 characters")],
        ],
    ],
    [
        { kind: "binary" },
        {},
        [
            ["0xFF00", "ff00"],
            ["abc", why("Not bytes, which are written as pairs of the digits 0 to 9 and a to f")],
        ],
    ],
    [{ kind: "uuid" }, {}, [["{6F9619FF-8B86-D011-B42D-00C04FC964FF}", "6f9619ff-8b86-d011-b42d-00c04fc964ff"]]],
];

// The type and its settings together are the test's name, which tells apart entries of the same
// kind, such as the three for dates.
test.each(types.map(([type, known, cases]) => ({ name: JSON.stringify({ ...type, ...known }), type, known, cases })))(
    "$name",
    ({ type, known, cases }) => {
        // Most entries don't mention the decimal comma, and the comparison turns the missing
        // setting into false.
        const read = createValueReader({ type, ...known }, known.decimalComma === true);
        // Each result is paired with its text, so a failure shows which text was read wrongly.
        expect(cases.map(([text]) => [text, read(text)])).toEqual(cases);
    },
);

/**
 * Reads a CSV file to its end and joins all pieces, so the expectations don't depend on how the
 * rows are divided. The form is given by hand, and `width` is the number of values that a line
 * must have.
 */
async function rowsOf(text: string, columns: FileColumn[], width: number): Promise<ImportRows & { leftOut: LeftOutRow[] }> {
    const file = join(folder, "file.csv");
    await writeFile(file, text);
    const all: ImportRows & { leftOut: LeftOutRow[] } = { lines: [], rows: [], leftOut: [] };
    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: true, width } as const;
    for await (const { lines, rows, leftOut } of openRowSource({ file, form, decimalComma: false, columns })) {
        all.lines.push(...lines);
        all.rows.push(...rows);
        all.leftOut.push(...leftOut);
    }
    return all;
}

test("rows come with their lines, and rows that don't fit with the reason", async () => {
    // The columns are in the table's order, and `from` is the position in the file. The line that
    // starts with A therefore gives "1", null, "A". Each column also treats empty values
    // differently, which the fourth line shows.
    const columns: FileColumn[] = [
        { name: "count", from: 1, type: { kind: "integer", bits: 32 }, empty: "text", nullWord: "-" },
        { name: "note", from: 2, type: { kind: "text" }, empty: "as written" },
        { name: "shelf", from: 0, type: { kind: "text" }, empty: "text" },
    ];
    const text = 'shelf,count,note\nA," 1 ",\n,,\n,-,""\nB,many,"two\nlines"\nC,2\nlines\nE,1,x,\nD,3,"x\n';
    expect(await rowsOf(text, columns, 3)).toEqual({
        lines: [2, 4],
        rows: [
            ["1", null, "A"],
            [null, "", ""],
        ],
        leftOut: [
            { line: 5, column: "count", value: "many", why: "Not a number" },
            { line: 7, value: "2 values", why: "The other lines have 3" },
            {
                line: 8,
                value: "1 value",
                why: "The other lines have 3. If its text belongs to the row above or below, that row is incomplete",
            },
            // "1,x" may be a single value.
            { line: 9, value: "4 values", why: "The other lines have 3" },
            { line: 10, value: 'D,3,"x', why: "The quote at the start of a value is never closed" },
        ],
    });
});

test("a binary value may be empty, too", async () => {
    const columns: FileColumn[] = [{ name: "hash", from: 1, type: { kind: "binary" }, empty: "as written" }];
    expect((await rowsOf('id,hash\n1,""\n2,\n3,00ff\n', columns, 2)).rows).toEqual([[""], [null], ["00ff"]]);
});

/**
 * Lets lookThrough examine the dates as it would any file, then reads them as dates whatever type
 * it has guessed, because only its findings about their order matter here. Refused dates are
 * simply missing from the result, so an empty list means that none was accepted. Only the first
 * piece is read, which is enough for a few lines.
 */
async function datesOf(texts: string[]): Promise<unknown> {
    const file = join(folder, "dates.csv");
    await writeFile(file, `at\n${texts.join("\n")}\n`);
    const { form, decimalComma, columns } = await lookThrough(file, {}, async () => {});
    const plan = { file, form, decimalComma, columns: [{ ...columns[0]!, from: 0, type: { kind: "date" } as const }] };
    const { value } = await openRowSource(plan)[Symbol.asyncIterator]().next();
    return (value as ImportRows).rows.flat();
}

// 25.12.26 is 25 December 2026 from one end and 26 December 2025 from the other, so a wrong choice
// would give a valid but false date. In the second list, 98 can't be a day, and 05.03.26 beside it
// is left out as well. In the fourth and fifth lists only the first date is dropped, and the
// others are read with the day first: 15.07.21 becomes 2021-07-15. The last list is accepted
// completely.
test("dates that seem to begin with a year of two digits are left out instead of being read from the wrong end", async () => {
    expect(await datesOf(["25.12.26", "26.01.07", "26.01.19"])).toEqual([]);
    expect(await datesOf(["98.03.04", "05.03.26"])).toEqual([]);
    expect(await datesOf(["01.04.13", "02.01.19", "02.07.28"])).toEqual([]);
    expect(await datesOf(["01.04.12", "01.01.19", "15.07.21"])).toEqual(["2019-01-01", "2021-07-15"]);
    expect(await datesOf(["02.05.12", "27.03.19", "27.06.21"])).toEqual(["2019-03-27", "2021-06-27"]);
    expect(await datesOf(["26.12.25", "07.01.26", "19.01.26"])).toEqual(["2025-12-26", "2026-01-07", "2026-01-19"]);
});

test("a file that has changed since it was examined isn't read with its old columns", async () => {
    const file = join(folder, "changed.csv");
    await writeFile(file, "first,last\nAnna,Berg\n");
    // The size and the time of the last change go into the plan. The other helpers leave them out,
    // so their files aren't compared with an earlier state.
    const { form, decimalComma, size, modified } = await lookThrough(file, {}, async () => {});
    const columns: FileColumn[] = [{ name: "first", from: 0, type: { kind: "text" }, empty: "null" }];
    const plan = { file, form, decimalComma, size, modified, columns };
    // Opens the file anew at each call but with the same plan. As the function is async, an error
    // while opening also arrives as a rejection.
    const read = async (): Promise<unknown> => (await openRowSource(plan)[Symbol.asyncIterator]().next()).value;
    expect(await read()).toMatchObject({ rows: [["Anna"]] });
    // The columns change places and a row is added, so the file grows from 21 to 29 bytes and
    // differs even if both writes get the same time. Read with the old plan, position 0 would put
    // "Berg" into the column for first names.
    await writeFile(file, "last,first\nBerg,Anna\nLee,Ann\n");
    await expect(read()).rejects.toThrow("changed.csv has changed");
});
