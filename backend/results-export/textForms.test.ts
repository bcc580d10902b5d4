/*
 * Checks the exact text that the export formats produce for values that are easily damaged, such
 * as NULL, quotes, long numbers, dates and bytes. The writers run in memory, either from beginning
 * to end through `written` or one row at a time. SQL is compared as text and isn't run by an
 * engine, so a change of a line break or a quote is enough to fail a test.
 */
import { expect, test } from "vitest";
import type { Cell, ResultColumn, ValueKind } from "../sessions/engineSession.ts";
import { csvText, excelCsvText, tabbedText } from "./delimitedText.ts";
import { insertStatements } from "./insertStatements.ts";
import { jsonText } from "./jsonText.ts";
import type { TextWriter } from "./textWriter.ts";
import { xlsxCell } from "./xlsxCells.ts";
import { valueSql } from "../sqlValues.ts";

/**
 * Names are split at spaces, so they can't contain any. Kinds are matched by position, and a
 * column without one is text.
 */
const columnsOf = (names: string, kinds: ValueKind[] = []): ResultColumn[] =>
    names.split(" ").map((name, at) => ({ name, type: "", kind: kinds[at] ?? "text" }));

const written = (writer: TextWriter, rows: Cell[][]): string =>
    writer.begin + rows.map((row, before) => writer.row(row, before)).join("") + writer.end(rows.length);

test("each format distinguishes NULL from an empty text as far as it can, and separates values correctly", () => {
    const result = { columns: columnsOf("a b"), engine: "pgsql", withNames: true } as const;
    const rows = [
        [null, ""],
        ["1\t2", 'say "hi",\nthen go'],
    ];
    // NULL and the empty text look the same here, so the first row is a lone tab. Unlike in CSV,
    // no line break follows the last row.
    expect(written(tabbedText(result), rows)).toBe('a\tb\n\t\n"1\t2"\t"say ""hi"",\nthen go"');
    expect(written(tabbedText({ ...result, withNames: false }), [["x", "y"]])).toBe("x\ty");
    // NULL is nothing between the commas, while the empty text is a pair of quotes. The line break
    // within a value stays \n although rows end with \r\n.
    expect(written(csvText(result), rows)).toBe('a,b\r\n,""\r\n1\t2,"say ""hi"",\nthen go"\r\n');
    expect(JSON.parse(written(jsonText(result), rows))).toEqual([
        { a: null, b: "" },
        { a: "1\t2", b: 'say "hi",\nthen go' },
    ]);
    // Without rows, `begin` and `end` alone must still form a valid array.
    expect(JSON.parse(written(jsonText(result), []))).toEqual([]);
});

/**
 * A formula that gives exactly this text, as a quoted CSV cell: 007 becomes "=""007""". Quotes in
 * the text itself aren't doubled, so it only suits texts without them.
 */
const untouched = (text: string): string => `"=""${text}"""`;

test("a CSV file for Excel contains nothing that Excel would change or execute", () => {
    // Each value is the expected cell for its key. The last text has 301 characters, but a text
    // within an Excel formula may have at most 255, so it gets an apostrophe in front instead.
    const texts: Record<string, string> = {
        "Zoë 7": "Zoë 7",
        "SKU-100": "SKU-100",
        "007": untouched("007"),
        "1/2": untouched("1/2"),
        "MAR 1": untouched("MAR 1"),
        "1e5": untouched("1e5"),
        "=cmd|' /C calc'!A0": untouched("=cmd|' /C calc'!A0"),
        "@SUM(1)": untouched("@SUM(1)"),
        "-1+1": untouched("-1+1"),
        "12345678901234567890": untouched("12345678901234567890"),
        "a;b": '"a;b"',
        [`=${"x".repeat(300)}`]: `'=${"x".repeat(300)}`,
    };
    // The last argument selects semicolons between cells and a decimal comma, which is why "a;b"
    // is quoted and 1.5 becomes 1,5 below.
    const writer = excelCsvText({ columns: columnsOf("a"), engine: "pgsql", withNames: false }, true);
    expect(Object.keys(texts).map((text) => writer.row([text], 0))).toEqual(Object.values(texts).map((cell) => `${cell}\r\n`));
    const numbers = excelCsvText({ columns: columnsOf("a b c", ["number", "number", "date"]), engine: "pgsql", withNames: true }, true);
    // SQLite allows any text in a column of dates.
    expect(numbers.row([null, null, "=1+1"], 1)).toBe(`;;${untouched("=1+1")}\r\n`);
    // The quotes are only there for the semicolon. A text in a column of dates doesn't need the
    // formula as long as Excel leaves it alone.
    expect(numbers.row([null, null, "31 January; noon"], 1)).toBe(`;;"31 January; noon"\r\n`);
    // The mark at the beginning tells Excel that the file is UTF-8. The second number has 18
    // digits, and Excel keeps only 15.
    expect(written(numbers, [["1.5", "1234567890.12345678", "2027-01-31"]])).toBe(
        `\uFEFFa;b;c\r\n1,5;${untouched("1234567890.12345678")};2027-01-31\r\n`,
    );
});

test("bits of MySQL are exported as the number that an import reads", () => {
    const result = { columns: [{ name: "a", type: "bit(9)", kind: "binary" }], engine: "mysql", withNames: false } as const;
    const row = [new Uint8Array([1, 1])];
    // The two bytes are one number, 1 * 256 + 1 = 257. Tabbed text shows them as hexadecimal
    // digits instead.
    expect([csvText, jsonText, tabbedText].map((write) => write({ ...result, columns: [...result.columns] }).row(row, 0))).toEqual([
        "257\r\n",
        '\n{"a":"257"}',
        "0101",
    ]);
});

test("doubles stay numbers that can be summed, and other long numbers keep their digits as text", () => {
    const columns: ResultColumn[] = ["double precision", "numeric", "bigint"].map((type) => ({ name: type, type, kind: "number" }));
    const result = { columns, engine: "pgsql", withNames: false } as const;
    // All three have more than the 15 digits that Excel keeps. The double is an approximation
    // anyway, but the other two are exact, with 17 and 18 digits, and would lose their last ones.
    const row = ["0.30000000000000004", "2.3333333333333333", "326335020369620480"];
    const [, numeric, bigint] = row.map(untouched);
    expect(excelCsvText(result, false).row(row, 0)).toBe(`${row[0]},${numeric},${bigint}\r\n`);
    expect(row.map((text, at) => xlsxCell("pgsql", columns[at]!, text).startsWith("><v>"))).toEqual([true, false, false]);
    // The second date doesn't exist, so it has no number.
    const days = ["2024-02-29", "2023-02-29"].map((day) => xlsxCell("sqlite", { name: "d", type: "date", kind: "date" }, day));
    // 2024-02-29 is 19,782 days after 1970-01-01, and 19782 + 25569 = 45351.
    expect(days).toEqual(['s="1"><v>45351</v>', expect.stringContaining(">2023-02-29<")]);
    expect(jsonText(result).row(row, 0)).toBe(
        '\n{"double precision":0.30000000000000004,"numeric":"2.3333333333333333","bigint":"326335020369620480"}',
    );
});

test("Excel reads times as times, whatever their number of decimal places", () => {
    const columns: ResultColumn[] = [{ name: "d", type: "datetime2(7)", kind: "timestamp" }];
    const result = { columns, engine: "mssql", withNames: false } as const;
    const [even, exact] = ["2024-02-29 12:00:00.0000000", "2024-02-29 12:00:00.1234560"];
    // Noon adds 0.5 to the day, and 0.123456 seconds add 0.123456 / 86400, about 0.00000142889.
    expect(xlsxCell("mssql", columns[0]!, exact!)).toBe('s="4"><v>45351.50000142889</v>');
    // Rounded to milliseconds, this would be shown as the first moment of 2025, so it stays a
    // text.
    expect(xlsxCell("mssql", columns[0]!, "2024-12-31 23:59:59.9999990")).toContain("2024-12-31 23:59:59.9999990");
    // Decimal places that are all zero can go without loss. In the next case they aren't, so the
    // whole text is kept through a formula.
    expect(excelCsvText(result, false).row([even!], 0)).toBe("2024-02-29 12:00:00\r\n");
    expect(excelCsvText(result, false).row([exact!], 0)).toBe(`${untouched(exact!)}\r\n`);
    expect(tabbedText(result).row([even!], 0)).toBe("2024-02-29 12:00:00");
});

test("columns with the same name keep their values in JSON, and shapes are GeoJSON", () => {
    const point = Buffer.from("0101000000000000000000f03f0000000000000040", "hex");
    const columns = columnsOf("id id id_2 at", ["integer", "number", "json", "spatial"]);
    // The second `id` can't become `id_2`, because a later column has that name. The value of the
    // json column is embedded as JSON rather than as a text.
    expect(
        JSON.parse(written(jsonText({ columns, engine: "pgsql", withNames: true }), [["1", "12345678901234567890", "[1.10]", point]])),
    ).toEqual([{ id: 1, id_3: "12345678901234567890", id_2: [1.1], at: { type: "Point", coordinates: [1, 2] } }]);
    expect(csvText({ columns, engine: "pgsql", withNames: true }).row([null, null, null, point], 0)).toBe(",,,POINT (1 2)\r\n");
});

/**
 * The first name contains a bracket and a backtick, so that each engine's way of quoting names is
 * tested. There are as many columns as the row has cells.
 */
const insert = (engine: "mssql" | "mysql" | "oracle" | "sqlite", kinds: ValueKind[], row: Cell[]): string =>
    written(insertStatements({ columns: columnsOf("a]b`c d e", kinds).slice(0, row.length), engine, withNames: true }, "t"), [row]);

const insertNumbered = (engine: "mssql" | "pgsql"): string =>
    written(insertStatements({ columns: columnsOf("id", ["integer"]), engine, withNames: true }, "s.t", true), [["1"]]);

test("values are written so that each engine reads them correctly", () => {
    // The T makes SQL Server read the date the same way under every language setting, and the N
    // keeps the Ω.
    expect(insert("mssql", ["timestamp", "text", "boolean"], ["2024-03-01 10:00:00.123", "it's Ω", "true"])).toBe(
        "INSERT INTO t ([a]]b`c], [d], [e]) VALUES\n('2024-03-01T10:00:00.123', N'it''s Ω', 1);\n",
    );
    // SET IDENTITY_INSERT fails for a table without an identity column, hence the condition. It is
    // switched off again because a session can have it on for only one table.
    const set = "IF OBJECTPROPERTY(OBJECT_ID(N's.t'), 'TableHasIdentity') = 1 SET IDENTITY_INSERT s.t";
    expect(insertNumbered("mssql")).toBe(`${set} ON;\nINSERT INTO s.t ([id]) VALUES\n(1);\n${set} OFF;\n`);
    expect(insertNumbered("pgsql")).toBe('INSERT INTO s.t ("id") OVERRIDING SYSTEM VALUE VALUES\n(1);\n');
    const columns = [...columnsOf("id", ["integer"]), { name: "version", type: "rowversion", kind: "binary" } as const];
    const versioned = insertStatements({ columns, engine: "mssql", withNames: true }, "t");
    // SQL Server fills in a rowversion itself and refuses a given value, so the column is left
    // out.
    expect(written(versioned, [["1", Buffer.from("00000000000007d1", "hex")]])).toBe("INSERT INTO t ([id]) VALUES\n(1);\n");
    // Without an exponent, SQL Server would read the number as a decimal instead of a float.
    expect(valueSql("mssql", { kind: "number", type: "float" }, "0.30000000000000004")).toBe("0.30000000000000004e0");
    // The first value is too small for Oracle's NUMBER and needs the suffix d, while 0.1 does
    // without it.
    const binary = ["1.5e-200", "-Infinity", "0.1"].map((value) => valueSql("oracle", { kind: "number", type: "BINARY_DOUBLE" }, value));
    expect(binary).toEqual(["1.5e-200d", "-BINARY_DOUBLE_INFINITY", "0.1"]);
    expect(valueSql("oracle", { kind: "number", type: "BINARY_FLOAT" }, "1.1e-7")).toBe("1.1e-7f");
    // SQL Server rejects a declaration of UTF-8 in an N text, which is UTF-16. Only the
    // declaration loses its encoding, not the element.
    expect(valueSql("mssql", { kind: "xml" }, '<?xml version="1.0" encoding="UTF-8"?><a encoding="b"/>')).toBe(
        `N'<?xml version="1.0"?><a encoding="b"/>'`,
    );
    // sqlcmd would take $(document) for a variable. The two characters never stand together in the
    // script, and the server puts them back.
    expect(valueSql("mssql", { kind: "text" }, "$(document).on('a')")).toBe("replace(N'{cr}document).on(''a'')', N'{cr}', N'$' + N'(')");
    // A datetime can't be read from a text with seven decimal places, but a datetime2 can.
    expect(valueSql("mssql", { kind: "timestamp", type: "datetime" }, "2024-03-01 10:00:00.0000000")).toBe(
        "cast(cast('2024-03-01T10:00:00.0000000' as datetime2) as datetime)",
    );
    expect(insert("mysql", ["text", "binary"], ["a\\b", Buffer.from("ff", "hex")])).toBe(
        "INSERT INTO t (`a]b``c`, `d`) VALUES\n('a\\\\b', X'ff');\n",
    );
    expect(insert("oracle", ["timestamp", "date"], ["2024-03-01 10:00:00", "2024-03-01"])).toBe(
        "SET DEFINE OFF\nINSERT INTO t (\"a]b`c\", \"d\") VALUES\n(timestamp '2024-03-01 10:00:00', date '2024-03-01');\n",
    );
    // The 2100 bytes are over the 2000 that a RAW can usually have in Oracle's SQL, so a block
    // collects them in a BLOB in pieces of 1000, 1000 and 100.
    expect(insert("oracle", ["binary", "integer"], [Buffer.alloc(2100, 1), "7"])).toBe(`SET DEFINE OFF
DECLARE
long_bytes_1 BLOB;
BEGIN
DBMS_LOB.CREATETEMPORARY(long_bytes_1, TRUE);
${[1000, 1000, 100].map((count) => `DBMS_LOB.WRITEAPPEND(long_bytes_1, ${count}, HEXTORAW('${"01".repeat(count)}'));`).join("\n")}
INSERT INTO t ("a]b\`c", "d") VALUES
(long_bytes_1, 7);
END;
/
`);
    // SQL*Plus ignores longer lines, and the script would go on without the row.
    const long = insert("oracle", ["text", "text", "binary"], ["it's ".repeat(250), "жук ' ".repeat(210), Buffer.alloc(1500, 1)]);
    // Measured in bytes, because a Cyrillic letter takes two in UTF-8.
    expect(Math.max(...long.split("\n").map((line) => Buffer.byteLength(line)))).toBeLessThan(2499);
    expect(long.replaceAll("')\n|| TO_CHAR('", "")).toContain(
        `,\nTO_CHAR('${"жук '' ".repeat(210)}'), HEXTORAW(TO_CHAR('${"01".repeat(1500)}')));\n`,
    );
    const inserts = insertStatements({ columns: columnsOf("a", ["text"]), engine: "oracle", withNames: true }, "t", false, true);
    const rows = ["a", "ä", "ö"].map((text) => inserts.row([text], 0));
    // Only the first text beyond ASCII gets the check, so the writer remembers it between rows.
    // The check compares the letter with its code in plain ASCII, which reveals a script that was
    // read in the wrong character set.
    expect(rows.map((text) => /ASCIISTR.*(?= THEN)/.exec(text)?.[0])).toEqual([undefined, String.raw`ASCIISTR('ä') <> '\00E4'`, undefined]);
    const shape = "MDSYS.SDO_GEOMETRY(2001, 8307, MDSYS.SDO_POINT_TYPE(-1.5, 2E-7, NULL), NULL, NULL)";
    // Only a text that is a shape as a whole is written as SQL. With anything after it, it becomes
    // a quoted text.
    expect(insert("oracle", ["spatial", "spatial"], [shape, `${shape} || x`])).toContain(`(${shape}, '${shape} || x')`);
    // 007 would lose its zeros as a number. A NUL would end the SQL text early, so that value is
    // written as its bytes 61 00 62.
    expect(insert("sqlite", ["number", "text"], ["007", "a\0b"])).toBe(
        "INSERT INTO t (\"a]b`c\", \"d\") VALUES\n('007', cast(X'610062' as text));\n",
    );
});
