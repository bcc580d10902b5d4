/*
 * Writes small files and checks what lookThrough guesses from their content: encoding, delimiter,
 * names, width, column types and the questions that only the user can answer. The tests go through
 * look, which returns a FileSeen, and compare a few parts of it, often with the columns flattened
 * by written. What the user has already answered is passed as known; several tests look at the
 * same text with and without it, to show that an answer replaces the guess. Long files from rowsOf
 * put the deciding line far from the beginning.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { glance, lookThrough } from "./lookThrough.ts";
import type { FileSeen } from "./requests.ts";

const folder = await mkdtemp(join(tmpdir(), "import-"));
afterAll(() => rm(folder, { recursive: true }));

/**
 * Each call overwrites the same file, so one look must end before the next begins. That holds
 * because the tests await each call and Vitest runs the tests of a file one after another by
 * default.
 */
async function look(content: string | Uint8Array, known = {}): Promise<FileSeen> {
    const path = join(folder, "file");
    await writeFile(path, content);
    // In lookTask this callback reports progress and may throw to stop the work. Here it does
    // nothing, so a look is never interrupted.
    return lookThrough(path, known, async () => {});
}

/** Writes a column as "price decimal(10,2)". */
const written = ({ columns }: FileSeen): string[] =>
    columns.map(({ name, type }) => {
        // The other properties are printed in the order in which the type lists them, so an
        // expectation such as timestamp(true,9) depends on that order too.
        const { kind, ...rest } = type;
        // A type without further properties, such as date, gives an empty string, and the && below
        // then leaves out the parentheses.
        const sizes = kind === "text" ? "" : Object.values(rest).join();
        return `${name} ${kind}${sizes && `(${sizes})`}`;
    });

/**
 * The last row ends with a line break too, so that more text can follow directly. Numbering starts
 * at 0.
 */
const rowsOf = (count: number, row: (at: number) => string): string => Array.from({ length: count }, (_, at) => `${row(at)}\n`).join("");

/**
 * The day stays between 01 and 09, so that both numbers before the year could be a month and no
 * row settles their order. Row 0 is 03/01/2026 07:58;1000;A-04;;0;12,50, and each seventh row has
 * no counted_by.
 */
const stockCount = (at: number): string => `03/0${1 + (at % 9)}/2026 07:58;${1000 + at};A-04;${at % 7 ? "mia" : ""};${at % 50};12,50`;

test("a stock list with semicolons, decimal commas, an invalid price and ambiguous dates", async () => {
    // The last row makes 2001. Its price "free" must not turn the column into text, and its date
    // reads the same in both orders, so it settles nothing.
    const seen = await look(
        `counted_at;product_id;shelf;counted_by;quantity;price\n${rowsOf(2000, stockCount)}04/04/2026 07:22;1;B;tom;1;free\n`,
    );
    expect(seen.form).toEqual({ kind: "delimited", encoding: "utf-8", delimiter: ";", width: 6, hasNames: true });
    expect(seen).toMatchObject({ rows: 2001, decimalComma: true });
    expect(written(seen)).toEqual([
        "counted_at timestamp",
        "product_id integer(32)",
        "shelf text",
        "counted_by text",
        "quantity integer(32)",
        "price decimal(10,2)",
    ]);
    // The first date that can be read in two ways is reported: 3 January or 1 March.
    expect(seen.columns[0]).toMatchObject({ openDate: "03/01/2026 07:58" });
    expect(seen.columns[3]).toMatchObject({ hasEmpty: true, empty: "null" });
});

// Each case is one column as the file writes it, with quotes around values with commas unless
// their absence is the point. Neighbouring cases mark limits: 9223372036854775807 is the largest
// signed integer of 64 bits, and one more needs decimal(19,0). One value among 3000 can change the
// type, as 12.5 does, or 02134, whose zero a number would lose; 4.5E+12 doesn't. 25/06/26 next to
// 31/05/26 is still a date, but 26/06/07 next to 25/06/25 stays text, because the year may be at
// either end.
test.each<[what: string, values: string[], type: string]>([
    ["zeros in front belong to a code", ["12", "007", "0"], "text"],
    [
        "a code with zeros among thousands of numbers keeps them all texts",
        [...Array.from({ length: 3000 }, (_, at) => String(at)), "02134"],
        "text",
    ],
    ["one price with a fraction among thousands", [...Array.from({ length: 3000 }, (_, at) => String(at)), "12.5"], "decimal(10,2)"],
    ["one time of day among thousands of dates", [...Array<string>(3000).fill("2026-04-03"), "2026-04-03 07:58"], "timestamp"],
    ["a damaged number among thousands", [...Array.from({ length: 3000 }, (_, at) => String(at)), "4.5E+12"], "integer(32)"],
    ["16 digits are counted exactly", ["4556737586899855", "-1"], "integer(64)"],
    ["the largest of 64 bits, and one more", ["9223372036854775807"], "integer(64)"],
    ["one more than 64 bits hold", ["9223372036854775808"], "decimal(19,0)"],
    ["2,147,483,648 is one too many for 32 bits", ["2147483648"], "integer(64)"],
    ["a decimal point", ["1.5", "100.25", "7"], "decimal(10,2)"],
    ["calculated totals", ["59.970000000000006", "-3.0000000000000004"], "decimal(10,2)"],
    ["calculated totals with a comma", ['"59,970000000000006"', '"-3,5"'], "decimal(10,2)"],
    ["groups of digits", ['"1,234.50"', '"12,345,678.9"'], "decimal(10,2)"],
    ["digits grouped as in India", ['"12,34,567.50"'], "decimal(10,2)"],
    ["amounts in one currency", ["$12.50", "$8"], "decimal(10,2)"],
    ["clicks, and some that are missing", ["12", " --", "3"], "integer(32)"],
    ["amounts in several currencies", ["$12.50", "€8.00"], "text"],
    ["an exponent with its sign", ["1.5E-10", "2"], "float(64)"],
    ["an exponent without one is as often a code", ["1E5", "2E7"], "text"],
    ["telephone numbers and their beginnings", ["+49301234", "+1"], "text"],
    ["codes that begin like amounts", ["EUR123", "USD7"], "text"],
    ["codes that end with a dash", ["123-", "7-"], "text"],
    ["addresses that look like large numbers", ["192.168.178.101", "192.168.178.102"], "text"],
    ["versions", ["01.02.10", "03.12.11"], "text"],
    ["versions of two numbers", ["1.8", "1.9", "1.10"], "text"],
    ["prices with and without a last zero", ["1.1", "1.05", "1.10"], "decimal(10,2)"],
    ["prices that people typed", ["4.5", "3.50", "12"], "decimal(10,2)"],
    ["prices with a comma and no quotes", ["10,06", "6,97"], "decimal(10,2)"],
    ["telephone numbers in groups", ["601 234 567", "512 345 678"], "text"],
    ["large numbers in groups", ["601 234 567", "67 000 000"], "integer(32)"],
    ["amounts with a plus", ["+5.10", "-20.00"], "decimal(10,2)"],
    ["negative amounts in parentheses", ['"(1,234.50)"', "12.00"], "decimal(10,2)"],
    ["a column for accounting", ['" $1,234.50 "', " $(12.00)", " $-   "], "decimal(10,2)"],
    ["days, and moments among them", ["2026-04-03", "2026-04-03T07:58:00"], "timestamp"],
    ["a day that no month has", ["2026-02-30", "2026-02-28"], "text"],
    ["moments with their zones, to the nanosecond", ["2026-04-03T07:58:00.123456789Z", "2026-04-03 07:58:00+02:00"], "timestamp(true,9)"],
    ["months by their names", ["3 Apr 2026", "28-FEB-26"], "date"],
    ["days that don't exist but mean NULL", ["2026-04-03", "0000-00-00"], "date"],
    ["short dates", ["01.02.26", "13.02.26"], "date"],
    ["short dates with slashes", ["07/06/26", "25/06/26", "31/05/26"], "date"],
    ["short dates that may begin with the year", ["26/06/07", "25/06/25"], "text"],
    ["times with dots", ["08.30.15", "09.12.10"], "text"],
    ["times of day", ["07:58", "11:02 PM"], "time"],
    ["times of day with their zone", ["07:58:00+02"], "text"],
    ["words for NULL among numbers", ["12", "N/A", "N/A"], "integer(32)"],
    ["truths", ["true", "FALSE"], "boolean"],
    ["UUIDs", ["6f9619ff-8b86-d011-b42d-00c04fc964ff"], "uuid"],
    ["moments as forms write them", ["2026/04/03 3:04:05 PM GMT+1", "2026/04/13 11:04:05 AM GMT+2"], "timestamp(true)"],
    ["blanks where a number is missing", ['" "', "12.5", "7"], "decimal(10,2)"],
    ["nothing at all", ['""', ""], "text"],
])("%s", async (_, values, type) => {
    // Comparing the complete list also fails a case whose first line is taken for a value, since
    // the name would be empty, or whose commas split it into several columns.
    expect(written(await look(`column\n${values.join("\n")}\n`))).toEqual([`column ${type}`]);
});

test("a single unambiguous row settles the order of day and month, wherever it is", async () => {
    // 03/04/2026 is a day in either order. The deciding row comes after 5000 of these: 13 can only
    // be a day, so 13/04 puts the day first and 03/14 the month, and no question is left.
    const open = rowsOf(5000, () => "03/04/2026");
    expect((await look(`at\n${open}`)).columns[0]).toMatchObject({ type: { kind: "date" }, openDate: "03/04/2026" });
    expect((await look(`at\n${open}13/04/2026`)).columns[0]).toMatchObject({ type: { kind: "date" }, dayFirst: true });
    expect((await look(`at\n${open}03/14/2026`)).columns[0]).toMatchObject({ type: { kind: "date" }, dayFirst: false });
    // Dots settle the order without any number above 12.
    expect((await look("at\n03.04.2026")).columns[0]).toMatchObject({ type: { kind: "date" }, dayFirst: true });
    // Day and month are equal in both rows, so either order gives the same dates and there is
    // nothing to ask.
    const same = (await look("at\n03/03/2026\n04/04/2026")).columns[0]!;
    expect([same.dayFirst, same.openDate]).toEqual([undefined, undefined]);
});

// 1.234 is either a thousand and more or one with a fraction. decimalComma is the guess for the
// file, and openNumber is the first value in doubt, left out where the file gives the answer. In
// 12.345;0,5 the comma must be the decimal sign, so the point groups digits. 3.828,01 shows such
// groups and settles 1.250, but 3828,01 has none, so 39.175 next to it stays open. Coordinates,
// versions and lists don't count as evidence about amounts.
test.each<[what: string, text: string, decimalComma: boolean, openNumber?: string]>([
    ["only numbers such as 12.345", "sold;shop\n950;A\n12.345;B\n1.234;B", true, "12.345"],
    ["and tabs", "sold\tshop\n1,234\tA", false, "1,234"],
    ["and one value per line", "sold\n950\n1.234", false, "1.234"],
    ["another number with a comma", "sold;share\n12.345;0,5", true],
    ["another number with a point", "sold;share\n12.345;0.5", false],
    ["no such number", "sold;shop\n950;A\n12345;B", false],
    ["commas between the values", 'sold,shop\n"1,234",A', false],
    ["amounts that have no groups", "code;price\n39.175;3828,01", true, "39.175"],
    ["amounts that have such groups", "sold;price\n1.250;3.828,01", true],
    ["coordinates next to decimal commas", "kg;price;place\n1,250;7,5;52.520008", true],
    ["only codes with a point", "kg;code\n1,250;1.5", true, "1,250"],
    ["lists next to prices", "sold\tprice\tshops\n1,250\t7.5\t1,2", false, "1,250"],
    ["versions", "sold\tversion\n1,250\t2.4\n3,750\t2.12", false, "1,250"],
    ["coordinates", "sold;place\n1.250;52.520008", true, "1.250"],
])("only the user knows how much 1.234 is, unless the file settles it: %s", async (_, text, decimalComma, openNumber) => {
    const seen = await look(text);
    expect([seen.decimalComma, seen.columns[0]!.openNumber]).toEqual([decimalComma, openNumber]);
    // A chosen sign ends the question in each case, also where the guess was a decimal comma.
    const chosen = await look(text, { decimalComma: false });
    expect([chosen.decimalComma, chosen.columns[0]!.openNumber]).toEqual([false, undefined]);
});

test("the answer about one column doesn't change how others are read", async () => {
    // Both columns are in doubt, one with a point and one with a comma. Answers are kept by sign,
    // so the one about the point leaves 1,100 open. False means that the sign doesn't group
    // thousands, which makes both columns decimals with three places.
    const text = "code;kg\n10.200;1,100";
    expect((await look(text)).columns.map(({ openNumber }) => openNumber)).toEqual(["10.200", "1,100"]);
    const answered = await look(text, { thousands: { ".": false } });
    expect(answered.columns.map(({ openNumber }) => openNumber)).toEqual([undefined, "1,100"]);
    expect(written(await look(text, { thousands: { ".": false, ",": false } }))).toEqual(["code decimal(10,3)", "kg decimal(10,3)"]);
});

// Splitting evenly isn't enough to choose a delimiter. Commas cut both lines of the first text
// into three values (400, then 5;0, then 123), just as regularly as semicolons cut them into two.
test.each([
    ["400,5;0,123\n401,0;0,125", ";"],
    ["Name, Town;Total\nSmith, Leeds;12", ";"],
    ["1,2\n3,4", ","],
    ["1,a;b\n2,c;d", ","],
    ['"1";"5\\"";"a, \\"b\\" c"\n"2";"x, y";"{\\"a\\":\\"b\\",\\"c\\":2}"\n', ";"],
])("the delimiter of %j is %s", async (text, delimiter) => {
    expect((await look(text)).form).toMatchObject({ delimiter });
});

test("in a file with semicolons, codes with a point don't change the amounts", async () => {
    const seen = await look("kg;code;price\n1,250;1.1;12,50\n2,500;1.2;8");
    expect(written(seen)).toEqual(["kg decimal(10,3)", "code decimal(10,2)", "price decimal(10,2)"]);
    // The price settles the decimal comma for the file. Only the column of codes differs, so it
    // alone carries its own decimalComma; undefined means that the column follows the file.
    expect([seen.decimalComma, ...seen.columns.map((column) => column.decimalComma)]).toEqual([true, undefined, false, undefined]);
});

test("empty values are NULL unless the file distinguishes them from empty texts", async () => {
    // note and both have an empty value with quotes in one row and without in another, so the
    // difference must be kept "as written". id has no empty value, and shelf has only one without
    // quotes.
    const seen = await look('id,note,shelf,both\n1,"",,\n2,a,b,""\n3,,c,d');
    expect(seen.columns.map(({ empty }) => empty)).toEqual(["null", "as written", "null", "as written"]);
    // Where quotes surround every value, they say nothing about an empty one, so it is NULL. In
    // the next line only the empty value has them, which marks it as a text.
    expect((await look('"id","note"\n"1",""\n"2","a"')).columns[1]!.empty).toBe("null");
    expect((await look('id,note\n1,""\n2,a')).columns[1]!.empty).toBe("text");
    // The street needs its quotes because of the comma, so they don't show that this file quotes
    // everything: the 1 has none, and "" is a text. With quotes around all values, as below, it is
    // NULL again.
    expect((await look('id,street\n1,""\n2,"High St 7, Leeds"')).columns[1]!.empty).toBe("text");
    expect((await look('"id","street"\n"1",""\n"2","High St 7, Leeds"')).columns[1]!.empty).toBe("null");
    expect((await look("id,name\n1,NULL\n2,Null")).columns[1]).toMatchObject({ nullWord: "NULL" });
    // NA is also the country code of Namibia, so it isn't taken for a missing value among texts.
    expect((await look("id,country\n1,NA\n2,DE")).columns[1]!.nullWord).toBeUndefined();
});

test("the encoding is detected from all bytes, since the only unusual letter may be the last", async () => {
    // These rows are plain ASCII, with the same bytes in UTF-8 and windows-1252. Only the ë in the
    // last row tells the two apart, so looking at the beginning would not be enough.
    const plain = rowsOf(200_000, (at) => `${at},Smith`);
    const latin = await look(Buffer.concat([Buffer.from(plain), Buffer.from("1,Zoë\n", "latin1")]));
    expect(latin.form).toMatchObject({ encoding: "windows-1252" });
    // The word comes back as bytes, not as text, so the test has to decode it.
    expect(Buffer.from(latin.word!).toString("latin1")).toBe("Zoë");
    expect((await look(`${plain}1,Zoë\n`)).form).toMatchObject({ encoding: "utf-8" });
    // The byte B3 is ł in windows-1250 but ³ in windows-1252. No language is given here, so the
    // letters around it have to decide.
    expect((await look(Buffer.from("1,Z\xb3oty\n", "latin1"))).shown[0]!.values).toEqual(["1", "Złoty"]);
    expect((await look(Buffer.from("1,\x93\x8c\x8b\x9e\n", "latin1"))).shown[0]!.values).toEqual(["1", "東京"]);
    // A mark at the beginning, or earlier words that are valid UTF-8, contradict the single byte
    // of the last ë. No encoding fits such a file completely, so it is reported as garbled, unlike
    // the file whose only unusual letter is that byte.
    const marked = await look(Buffer.concat([Buffer.from("\uFEFFid,name\n1,Zoë\n"), Buffer.from("2,Zoë\n", "latin1")]));
    const joined = await look(Buffer.concat([Buffer.from("id,name\n1,Zoë\n2,Größe\n"), Buffer.from("3,Zoë\n", "latin1")]));
    expect([latin.isGarbled, marked.isGarbled, joined.isGarbled]).toEqual([false, true, true]);
    expect((await look(Buffer.from("1;5 z\xb3\n2;FA\xa3SZ\n", "latin1"))).shown[0]!.values).toEqual(["1", "5 zł"]);
    expect((await look(Buffer.from("1;SP\xd3\xa3KA\n2;SP\xd3\xa3KA\n", "latin1"))).shown[0]!.values).toEqual(["1", "SPÓŁKA"]);
    expect((await look(Buffer.from("1,\x82\xc6\x82\xc8\x82\xe8\x82\xcc\n", "latin1"))).shown[0]!.values).toEqual(["1", "となりの"]);
    // F8 is ř in windows-1250 and ø in windows-1252, and a single name can't settle it, so the
    // user's language does.
    const czech = Buffer.from("1,Ji\xf8\xed\n", "latin1");
    expect((await look(czech, { language: "cs-CZ" })).shown[0]!.values).toEqual(["1", "Jiří"]);
    expect((await look(czech, { language: "de" })).form).toMatchObject({ encoding: "windows-1252" });
    const russian = Buffer.from("1,\xc8\xe2\xe0\xed\n", "latin1");
    expect((await look(russian, { language: "ru-RU" })).shown[0]!.values).toEqual(["1", "Иван"]);
    // The language is only a hint: as windows-1251 the first letter would be Cyrillic in front of
    // Latin ones, so Özil is kept.
    expect((await look(Buffer.from("1,Özil\n", "latin1"), { language: "ru-RU" })).shown[0]!.values).toEqual(["1", "Özil"]);
    const utf16 = await look(Buffer.from("\uFEFFid\tname\r\n1\tZoë\r\n", "utf16le"));
    expect(utf16.form).toMatchObject({ encoding: "utf-16le", delimiter: "\t" });
    expect(written(utf16)).toEqual(["id integer(32)", "name text"]);
    expect(utf16.shown).toEqual([{ line: 2, values: ["1", "Zoë"] }]);
});

test("a line of column names is recognised by its texts", async () => {
    // A number above numbers is a value, so the first line is a row. In the next text "age" stands
    // above 13 and must be a name.
    expect(await look("Anna,12\nBob,13")).toMatchObject({ hasNames: false, rows: 2 });
    expect(await look("name,age\nBob,13")).toMatchObject({ hasNames: true, rows: 1 });
    expect(await look("name,age\nBob,13", { hasNames: false })).toMatchObject({ hasNames: false, rows: 2 });
    // A repeated name doesn't matter if a text stands above a number. Among texts alone, a value
    // that comes twice in the first line, or again below it as "open" does, speaks against names.
    expect(await look("name,name,age\nBob,Ann,13")).toMatchObject({ hasNames: true });
    expect(await look("Bob,Bob\nAnn,Tom")).toMatchObject({ hasNames: false });
    expect(await look("Bob,open\nAnn,open\nTom,closed")).toMatchObject({ hasNames: false });
    expect(await look("sep=,\nname\nBob\nAnn\n")).toMatchObject({ hasNames: true, rows: 2 });
    const withTitle = await look("sep=;\nStock of May\n\nname;age\nBob;13\nAnn;14\nTom;15\n");
    expect(withTitle).toMatchObject({ rows: 3, form: { delimiter: ";", width: 2, from: 4 } });
    expect(written(withTitle)).toEqual(["name text", "age integer(32)"]);
});

// Columns are given as written prints them, so a space in front, as in " text", means a column
// without a name. Similar texts differ on purpose: "Total" below 1, 2, 3 leaves the column an
// integer, while XL below 40, 42, 44 makes it text. 2025 and 2026 above 12 and 14 are names, but
// 2001 and 1999 above 350 and 12 are a row. With one name too few, the names are used only if it
// is clear which column lacks one.
test.each<[what: string, text: string, columns: string[], rows: number]>([
    [
        "notes above the names, some as long as the rows, and a total below",
        "Sales;;;\nMay;;;\n\nid;name;price;time\n1;Mia;2,50;8:00\n2;Tom;3,50;9:00\n3;Zoë;4,00;9:30\nTotal;;10,00;26:30\n",
        ["id integer(32)", "name text", "price decimal(10,2)", "time time"],
        4,
    ],
    [
        "a note with more commas than the table",
        "Stock, May 2026, all shops, final\nid,name,kg\n1,Mia,2.5\n2,Tom,3.5\n",
        ["id integer(32)", "name text", "kg decimal(10,2)"],
        2,
    ],
    ["such a note above texts", "Staff, May 2026, final\nname,town\nMia,Rome\nTom,Oslo\nZoë,Bern\n", ["name text", "town text"], 4],
    [
        "more notes than rows",
        "Bank;A\nIBAN;1\nName;Mia\nFrom;May\nTo;June\n\nday;text;price;in\n03.04.26;Rent;-2,50;EUR\n14.04.26;Food;-3,50;EUR\n",
        ["day date", "text text", "price decimal(10,2)", "in text"],
        2,
    ],
    ["a separator at the end of the first line", "a,b,\n1,x\n2,y\n", ["a integer(32)", "b text"], 2],
    ["a separator at the end of each line but the first", "a,b\n1,x,\n2,,\n", ["a integer(32)", "b text"], 2],
    ["an empty line after each line", "a,b\r\r\n1,x\r\r\n2,y\r\r\n", ["a integer(32)", "b text"], 2],
    ["dates as names", "shop;01.01.2026;01.02.2026\nA;12;14\n", ["shop text", "01.01.2026 integer(32)", "01.02.2026 integer(32)"], 1],
    ["quotes after backslashes", 'a,b\n1,"say \\"hi\\", Mia"\n2,"C:\\\\"\n', ["a integer(32)", "b text"], 2],
    ["years as names", "shop,2025 ,2026 \nA,12,14\nB,3,9\n", ["shop text", "2025 integer(32)", "2026 integer(32)"], 2],
    ["a year as one of the names", "shop,price,2025\nA,1.5,14\n", ["shop text", "price decimal(10,2)", "2025 integer(32)"], 1],
    ["paths that end with a backslash", 'a,b,c\n1,"C:\\",5\n2,"D:\\" ,6\n3,"E:\\",7\n', ["a integer(32)", "b text", "c integer(32)"], 3],
    ["a date that can't be read above another", "7,23.10.52\n,17.12.95\n", [" integer(32)", " text"], 2],
    ["numbers of the rows without a name", ",name,town\n0,Mia,Rome\n1,Tom,Oslo\n", [" integer(32)", "name text", "town text"], 2],
    ["N/A above numbers", "Mia,N/A\nTom,12\n", [" text", " integer(32)"], 2],
    [
        "a last row with another size",
        "size,stock,note\n40,1,x\n42,2,y\n44,3,z\nXL,4,\n",
        ["size text", "stock integer(32)", "note text"],
        4,
    ],
    ["a last row with an unusual code", "id,name,note\n1,Mia,x\n2,Tom,y\n3,Zoë,z\nA5,Ann,\n", ["id text", "name text", "note text"], 4],
    ["a first row with few values", "x,,\nMia,Tom,Zoë\nA,B,C\n", [" text", " text", " text"], 3],
    ["a first date above nothing", "2026-04-03,a\n,b\n,c\n", [" date", " text"], 3],
    ["numbers that look like years", "shop,2001,1999\nA,350,12\n", [" text", " integer(32)", " integer(32)"], 2],
    ["commas in some lines of a list", "note\nred, blue\ngreen\nred\n", ["note text"], 3],
    [
        "one name fewer than columns, as in the logs of Windows",
        'Level,Date,Source,ID\nError,1/14/2026 7:58:00 AM,A,7,"One, two"\nError,1/14/2026 8:03:00 AM,B,7,"Three"\n',
        ["Level text", "Date timestamp", "Source text", "ID integer(32)", " text"],
        2,
    ],
    [
        "one name fewer than columns, which may be the first name, as in statistics",
        "size\tweight\tage\nMia\t1.5\t2.5\t30\nTom\t1.7\t2.8\t40\n",
        [" text", " decimal(10,2)", " decimal(10,2)", " integer(32)"],
        3,
    ],
    [
        "a last column that only the first lines show, as spreadsheets write it",
        `${rowsOf(16, (at) => `${at},Mia,`)}${rowsOf(50, (at) => `${at},Tom`)}7,Ann,x\n`,
        [" integer(32)", " text", " text"],
        67,
    ],
    ["files joined together with their names", "id,name\n1,Mia\nid,name\n2,Tom\n", ["id integer(32)", "name text"], 3],
    ["a first row that comes again", "Mia,1\nMia,1\nTom,2.5\nMia,1\n", [" text", " decimal(10,2)"], 4],
    ["a log", `${"x".repeat(80)}\n${"y".repeat(80)}\n`, [" text"], 2],
    ["a log with short lines", "2026-01-02 10:00:07 started\n2026-01-02 10:00:09 done\n", [" text"], 2],
    ["email addresses", "mia@example.com\ntom@example.com\n", [" text"], 2],
])("a table is found: %s", async (_, text, columns, rows) => {
    const seen = await look(text);
    // Without names the first line counts as a row. A second line of names inside a joined file
    // counts too, which is why two rows of data give 3 there.
    expect([written(seen), seen.rows]).toEqual([columns, rows]);
});

test("lines that are left out are counted, and the user can keep them", async () => {
    // Of the eight lines, two are notes, one has the names and two are rows. The line of dashes
    // counts as empty together with the two that have only semicolons, which makes three.
    const text = "Sales;;\nMay;;\nid;name;price\n--;----;-----\n1;Mia;2,50\n;;\n2;Tom;3,50\n;;\n";
    expect(await look(text)).toMatchObject({ rows: 2, emptyLines: 3, form: { from: 3, notes: 2 } });
    const kept = await look(text, { keepsNotes: true, keepsEmpty: true });
    // With everything kept, the lines must add up to eight whether or not one of them is taken for
    // names, so the test doesn't depend on that guess.
    expect([kept.rows + Number(kept.hasNames), kept.emptyLines, kept.form]).toEqual([
        8,
        undefined,
        expect.not.objectContaining({ from: 3 }),
    ]);
});

test("a file that gained a column is read with the width of most of its rows, even if they begin late", async () => {
    // 30,000 rows have two values and 40,000 have three, so the width is 3 although neither the
    // names nor the first rows suggest it. The added column has no name.
    const seen = await look(`May,\na,b\n${rowsOf(30_000, (at) => `${at},x`)}${rowsOf(40_000, (at) => `${at},x,2026-04-03`)}`);
    expect(seen.form).toMatchObject({ width: 3 });
    expect(written(seen)).toEqual(["a integer(32)", "b text", " date"]);
});

// A short line is either a row without its last values or a piece of a row that was broken inside
// a text. "1;two" and "lines;5" are two halves of one row, so filling them up would make false
// rows. If only the last line is short, the file may have been cut off, which is no evidence
// either.
test.each([
    ["a few lines without a last value", "id;name;note\n1;Mia\n2;Tom;x\n3;Zoë\n", true],
    ["most lines without one", "name;town;note\nMia;Rome\nTom;Oslo\nAnn;Lima\nLea;Kiel\nZoë;Bern;x\n", true],
    ["texts without a last value", "name;town;zip;note\nMia;Rome;A1\nTom;Oslo;B2;x\nZoë;Bern;C3\n", true],
    [
        "parts of texts with a line break",
        "name;town;note;zip\nMia;Rome;two\nlines;A1\nTom;Oslo;x;B2\nZoë;Bern;two\nlines;C3\nAnn;Lima;y;D4",
        undefined,
    ],
    ["parts of lines with a line break", "id;note;kg\n1;two\nlines;5\n2;a;6\n3;two\nlines;7\n4;b;8\n", undefined],
    ["a last line that was cut off", "id;name;kg\n1;Mia;5\n2;Tom;6\n3;Zo", undefined],
])("shorter lines are rows if they only leave out empty values: %s", async (_, text, endsEarly) => {
    const { form, shown, hasNames } = await look(text);
    expect([hasNames, (form as { endsEarly?: boolean }).endsEarly]).toEqual([true, endsEarly]);
    const [names, first] = text.split("\n");
    // Rows that end early are filled up to the number of names, so 1;Mia is shown with three
    // values. Otherwise the first row is shown with just the values that it has.
    expect(shown[0]!.values).toHaveLength((endsEarly ? names : first)!.split(";").length);
});

test.each<[what: string, text: string, areQuotesText: boolean, joinedLines?: { from: number; to: number }]>([
    ["words in quotes", 'id\tname\n1\t"Big" Joe\n2\t"Mia"\n3\tTom\n', true],
    ["a quote that is never closed", 'id;name;kg\n1;"Mia;2\n2;Tom;3\n', true],
    ["inches in a file with a value that needs its quotes", 'id,name\n1,"Smith, Ann"\n2,5" pipe\n', false],
    ["inches next to a column in quotes", 'name,size\n"Pipe",5"\n"Valve",6"\n', false],
    ["a last line that was cut off", 'id,name\n1,"say ""hi"""\n2,Tom\n3,"Mi', false],
    ["a few notes in quotes and a last line that was cut off", 'id;note\n1;"paid"\n2;\n3;\n4;\n5;\n6;"late"\n7;"pa', false],
    ["empty texts next to words in quotes", 'id\tname\n1\t""\n2\tthe "Joe"\n', false],
    ["a text with a line break", 'id,name,kg\n1,"two\nlines",2\n2,Tom,3\n', false],
    ["rows between two loose quotes", 'id\tname\tkg\n1\t"Mia\t2\n2\tTom\t3\n3\tpipe 5"\t4\n4\tAnn\t5\n', false, { from: 2, to: 4 }],
])("quotes enclose values unless the lines fit as well without them: %s", async (_, text, areQuotesText, joinedLines) => {
    const seen = await look(text);
    expect([(seen.form as { areQuotesText?: boolean }).areQuotesText ?? false, seen.joinedLines]).toEqual([areQuotesText, joinedLines]);
    const plain = await look(text, { areQuotesText: true });
    // If quotes are plain text, no line break can be inside a value, so each line below the names
    // is a row. The filter drops the empty piece after the last line break.
    expect([plain.rows, plain.joinedLines]).toEqual([text.split("\n").filter(Boolean).length - 1, undefined]);
});

test("a quote after a backslash is noticed wherever it is in the file", async () => {
    // Only the last of 30,001 rows has a backslash. If its \" closed the value, the comma before
    // Mia would add a third column.
    const seen = await look(`a,b\n${rowsOf(30_000, (at) => `${at},"x"`)}1,"say \\"hi\\", Mia"\n`);
    expect([seen.rows, written(seen), seen.form]).toMatchObject([30_001, ["a integer(32)", "b text"], { hasSlashes: true }]);
});

test("in JSON, quoted values are texts and nested lists stay JSON", async () => {
    // JSON marks its texts itself, so "12" stays text although a CSV file would make it a number.
    // Dates have no notation of their own there and are still recognised, with a null among them.
    const seen = await look('[{"id":1,"sku":"12","at":"2026-04-03","tags":["a"]},{"id":2,"sku":"13","at":null,"tags":[]}]');
    expect(written(seen)).toEqual(["id integer(32)", "sku text", "at date", "tags json(true)"]);
    expect(seen.form).toEqual({ kind: "json", encoding: "utf-8", names: ["id", "sku", "at", "tags"] });
});

test("other settings can be previewed from the beginning of the file", async () => {
    const { start, size } = await look("a;b\n1;2\n1,5;3\n");
    // glance works on the bytes that the first look returned, without the file. Split by commas,
    // the names and the first row have one value, so there is one column named "a;b", although
    // 1,5;3 has two.
    expect(written(glance(start!, size, { delimiter: "," }))).toEqual(["a;b text"]);
});

test("files without a table are refused with the reason", async () => {
    // toThrow looks for the text anywhere in the message and distinguishes capitals, hence "Save"
    // here and "save" below.
    await expect(look(Buffer.from("d0cf11e0a1b11ae1", "hex"))).rejects.toThrow("Save it as XLSX");
    await expect(look("<html><table><tr><td>1</td></tr></table></html>")).rejects.toThrow("save it as XLSX");
    await expect(look(Buffer.from("PAR1\0\0\0\x15\x04\x15"))).rejects.toThrow("This isn't a text file.");
});
