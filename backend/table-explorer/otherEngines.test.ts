// Covers what can be tested without SQL Server and Oracle: that their statements are valid SQL, and how their responses are handled.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { nvarchar, say, startScriptedSqlServer, textRows, types } from "../../tools/scriptedSqlServer.ts";
import type { EngineId } from "../../language/engines.ts";
import { realTypes } from "../../tools/realTypes.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { valueInParts } from "../binary-value/binaryParts.ts";
import { describe, noOptions, type Column, type Index, type Table } from "../metaInfo/schemaModel.ts";
import type { ValueKind } from "../sessions/engineSession.ts";
import { changedTable, type WriteValue } from "./changeGenerator/changeUtils.ts";
import { changeText, writtenEdits } from "./changeGenerator/index.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { filterSql } from "./filterSql.ts";
import { TableQueries } from "./pageQuery.ts";
import type { ExplorerColumn, RowEdit, Saved, TableShape } from "./requests.ts";
import { refuseLoss } from "./refusedValues.ts";
import { ChangeRun } from "./saveChanges.ts";
import { tableShape } from "./tableShape.ts";
import { TabTables } from "./tabTables.ts";

/**
 * Starts from a nullable column without default or index. `more` is spread last, so a test names
 * only the properties in which its column differs, and these win.
 */
const column = (name: string, type: string, kind: ValueKind, more: Partial<ExplorerColumn> = {}): ExplorerColumn => ({
    name,
    type,
    kind,
    nullable: true,
    hasDefault: false,
    isIndexed: false,
    ...more,
});
/**
 * The bracket in the name tests the quoting: SQL Server needs it doubled, as in `[Order]]s]`, or
 * the name would end after "Order".
 */
const place = { connection: "s", schema: "sales", name: "Order]s" };
/**
 * Both shapes list their columns in the same order (key, short text, time, bytes, awkward type),
 * because the test below picks them by position. The key is column 0. Only SQL Server's key is
 * numbered by the server.
 */
const shapes: Record<"mssql" | "oracle", TableShape> = {
    mssql: {
        columns: [
            column("id", "int", "integer", { nullable: false, hasDefault: true, fixed: "numbered" }),
            column("state", "nvarchar(20)", "text"),
            column("made", "datetime2(7)", "timestamp"),
            column("data", "varbinary(max)", "binary"),
            column("more", "sql_variant", "text"),
        ],
        key: [0],
        references: [],
        referencedBy: [],
    },
    oracle: {
        columns: [
            column("ID", "NUMBER", "number", { nullable: false, hasDefault: true }),
            column("STATE", "VARCHAR2(20)", "text"),
            column("MADE", "DATE", "timestamp"),
            column("DATA", "RAW(16)", "binary"),
            column("MORE", "CLOB", "text"),
        ],
        key: [0],
        references: [],
        referencedBy: [],
    },
};
const made = "2026-01-02 03:04:05";

test.each(["mssql", "oracle"] as const)(
    "every statement for %s is valid, and contains no value that could break out of a string",
    async (engine) => {
        // The test builds every kind of statement from one shape, then parses each with
        // `errorsIn`, which returns an empty list for valid SQL. No server is needed for this.
        const shape = shapes[engine];
        const [id, state, time, data, more] = shape.columns.map(({ name }) => name) as [string, string, string, string, string];
        const queries = new TableQueries({ engine, place, shape });
        // Would close a string and a parenthesis, run a statement of its own and comment out the
        // rest, if it got into the SQL text without being escaped.
        const evil = "'); drop table x; --";
        // Together these reach the main branches of `filterSql`: a LIKE pattern, a negated
        // comparison that has to keep NULLs, a month that becomes a lower and an upper limit, a
        // plain comparison, and a type that can't be compared like ordinary text.
        const filters = [
            { column: state, is: "contained", value: evil },
            { column: state, is: "equal", not: true, value: evil },
            { column: time, is: "equal", value: "2026-01" },
            { column: id, is: "more", value: "5" },
            { column: more, is: "equal", value: evil },
        ] as const;
        const order = [{ column: time, descending: true }, { column: state }, { column: more }];
        // The condition ends with a line comment. Whatever the query adds after it has to start on
        // a new line, since a closing parenthesis or an ORDER BY on the same line would become
        // part of the comment.
        const query = { filters: [...filters], where: "1 = 1 -- all", order };
        // The first page has no position. The others continue after a row, given as the values of
        // the three sorted columns and then the key "7". NULL needs conditions of its own, because
        // a comparison with NULL is never true, so it is tried in the first and in the second
        // sorted column. One page may take several statements, hence `flatMap`; 200 is the number
        // of rows to ask for.
        const pages = [
            undefined,
            { values: [made, "a", evil, "7"] },
            { values: [null, "a", "b", "7"] },
            { values: [made, null, "b", "7"] },
        ].flatMap((after) => queries.page(query, after).statements.map((statementFor) => statementFor(200).text));
        const table = changedTable({ engine, place, shape });
        // Besides an ordinary update and delete, there are three inserts with different forms: one
        // with an empty time, one without any values, and one that sets the key itself, which SQL
        // Server only accepts for a numbered column while IDENTITY_INSERT is on.
        const edits: RowEdit[] = [
            { name: "", does: "update", key: ["7"], values: { [state]: evil, [time]: made, [data]: "00ff" }, before: {} },
            { name: "", does: "delete", key: ["7"], values: {}, before: {} },
            { name: "", does: "insert", key: [], values: { [state]: evil, [time]: "" }, before: {} },
            { name: "", does: "insert", key: [], values: {}, before: {} },
            { name: "", does: "insert", key: [], values: { [id]: "9" }, before: {} },
        ];
        // Each edit gets its own parameter list, so the placeholders of each statement are
        // numbered from the beginning, as if it were sent alone.
        const changes = edits.map((edit) => {
            const values = { parameters: [] };
            const write: WriteValue = (of, value) => explorerProviders[engine].value(of, value, values);
            return changeText(table, edit, write);
        });
        // An entry has either `sql` or the `problem` for which the edit was refused. A refusal
        // would leave nothing to parse, so it fails the test with its reason.
        const written = writtenEdits(table, edits).map((edit) => ("sql" in edit ? edit.sql : expect.fail(edit.problem)));
        // An engine may lack either of these statements. COMMIT takes the place of a missing one,
        // so that the list below contains only texts, and parses without errors.
        const { reads = "COMMIT", strictly = "COMMIT" } = explorerProviders[engine];
        const parts = valueInParts(engine, table.path, data, () => "1 = 1");
        for (const text of [queries.all(query).text, queries.count(query).text, ...pages, ...changes, ...written, reads, strictly, parts]) {
            expect(await errorsIn(engine, text), text).toEqual([]);
        }
        // Only pages and changes are checked, as their values travel as parameters. The written
        // edits contain their values in the text itself, so there the words may appear inside a
        // string, and parsing shows whether that string holds.
        expect([...pages, ...changes].filter((text) => text.includes("drop table"))).toEqual([]);
        for (const text of pages) {
            // Finds the list of selected columns, after a hint or TOP if there is one. A list with
            // `*` is skipped, as is a FROM that is followed by a parenthesis, so for `SELECT *
            // FROM (SELECT a, b FROM t` the result is the inner `a, b`.
            const [, select] = /SELECT (?:\/.*?\/ |TOP \(\d+\) )?([^*]*?) FROM (?!\()/s.exec(text)!;
            // Splits only at commas outside parentheses and keeps what follows AS. From
            // `SUBSTRING(a, 1, 9) AS "x", b` come `"x"` and `b`.
            const names = select!.split(/, (?![^(]*\))/).map((name) => name.replace(/^.* AS /, ""));
            expect(names, "these servers refuse two columns with the same name").toEqual([...new Set(names)]);
        }
    },
);

// A pattern means that the value must be refused with such a message, `undefined` that it must
// pass. The cases lie close to the border: for whole numbers, 5.00 passes, but 1.5 would be
// rounded and 1.000 could also mean a thousand. In decimal(10,2), 12.345 would lose a digit, while
// 59.970000000000006 differs from 59.97 only by the inexactness of floating-point numbers. CP1252
// contains curly quotes, € and é, but neither Ł nor ź.
test.each<[EngineId, type: string, kind: ValueKind, value: string, refused: RegExp | undefined]>([
    ["mssql", "money", "number", "12,5", /isn't a number/],
    ["mssql", "int", "integer", "-", /isn't a number/],
    ["mssql", "float", "number", "1E-05", undefined],
    ["mssql", "bit", "boolean", "5", /neither true nor false/],
    ["sqlite", "real", "number", "12,5", /different numbers/],
    ["mssql", "datetime", "timestamp", "01/02/2027", /different days/],
    ["mysql", "date", "date", "01/02/27", /different days/],
    ["mysql", "time", "time", "1030", /different times/],
    ["mysql", "enum('small','large')", "text", "2", /unchanged/],
    ["pgsql", "date", "date", "010227", /different days/],
    ["pgsql", "date", "date", "infinity", undefined],
    ["pgsql", "date", "date", "15 Jun 2024", undefined],
    ["oracle", "DATE", "timestamp", "01/02/2027", /different days/],
    ["mssql", "decimal(10,2)", "number", "12.345", /unchanged/],
    ["mssql", "decimal(10,2)", "number", "59.970000000000006", undefined],
    ["mysql", "int", "integer", "1.000", /unchanged/],
    ["mysql", "int", "integer", "1.5", /unchanged/],
    ["mysql", "int", "integer", "5.00", undefined],
    ["oracle", "NUMBER(9)", "number", "1.000", /unchanged/],
    ["pgsql", "numeric(10,2)", "number", "12.345", /unchanged/],
    ["mssql", "date", "date", "2027-01-02 10:30", /unchanged/],
    ["mssql", "smalldatetime", "timestamp", "2027-01-02 10:30:31", /unchanged/],
    ["mssql", "datetime2(0)", "timestamp", "2027-01-02 10:30:31.25", undefined],
    ["mssql", "varchar(9)", "text", "Łódź", /can't store all letters/],
    ["mssql", "varchar(9)", "text", "“5 €” é", undefined],
    ["oracle", "VARCHAR2(9)", "text", "Łódź", /A column of type NVARCHAR2 can/],
])("%s, %s (%s): %j is saved as it is, or refused", (engine, type, kind, value, refused) => {
    const columns = [column("id", "int", "integer"), column("own", type, kind, { codePage: "CP1252" })];
    const table = changedTable({ engine, place, shape: { columns, key: [0], references: [], referencedBy: [] } });
    const edit: RowEdit = { name: "a", does: "update", key: ["7"], values: { own: value }, before: {} };
    // An accepted edit has no `problem`, which becomes an empty text here. Without a pattern,
    // `/^$/` then demands exactly that, so an unexpected refusal fails and shows its message.
    const [{ problem = undefined } = {}] = writtenEdits(table, [edit]) as { problem?: string }[];
    expect(problem ?? "").toMatch(refused ?? /^$/);
});

test("a new row that SQL Server would ignore because of its key is refused", async () => {
    const id: Column = { name: "id", type: "int", nullable: false, value: { from: "nothing" }, comment: "", options: {} };
    const part = { column: "id", descending: false, isExpression: false, options: {} };
    const key: Index = { name: "k", named: true, role: "primary key", parts: [part], options: { ignore_dup_key: "on" } };
    const table: Table = { ...describe("table", "sales", "t"), columns: [id], indexes: [key], foreignKeys: [], checks: [] };
    // The shape is derived from the schema rather than written by hand, since the option belongs
    // to the index and `tableShape` has to carry it over to where the insert is written.
    const shape = tableShape("mssql", table, [{ name: "id", type: "int", kind: "integer" }], [table], []);
    const edit: RowEdit = { name: "", does: "insert", key: [], values: { id: "9" }, before: {} };
    // The callback replaces the writing of values by a fixed placeholder, because only the
    // statement around them matters here.
    const text = changeText(changedTable({ engine: "mssql", place, shape }), edit, () => "@p1");
    expect(text).toMatch(/VALUES \(@p1\); IF @@ROWCOUNT = 0 RAISERROR/);
    expect(await errorsIn("mssql", text)).toEqual([]);
});

test("no type refuses its own values", () => {
    // Collects all refused values of all engines before comparing, so that a failure lists every
    // one of them and not just the first. The column's kind is "text" throughout, which leaves the
    // name of the type as the only thing that tells the columns apart.
    const refused = Object.entries(realTypes).flatMap(([engine, types]) =>
        types.flatMap(({ type, values }) =>
            values.filter((value) => {
                // `refuseLoss` reports a refusal by throwing, so the `catch` is the result that
                // this test looks for.
                try {
                    refuseLoss(engine as EngineId, column("own", type, "text"), value);
                    return false;
                } catch {
                    return true;
                }
            }),
        ),
    );
    expect(refused).toEqual([]);
});

// Converting to the column's code page replaces a letter that it lacks by a similar one, such as Ł
// by L, and the filter would then match other names. So this value stays an unconverted parameter.
// "Lodz" fits into the code page and is converted, which keeps the comparison in the column's own
// type.
test("a filter for Łódź doesn't find Lodz, although a varchar column of SQL Server can't store the first one", () => {
    const varchar = { type: "varchar(9)", kind: "text", codePage: "CP1252" } as const;
    const found = ["Łódź", "Lodz"].map((value) => explorerProviders.mssql.value(varchar, value, { parameters: [] }));
    expect(found).toEqual(["@p1", "CONVERT(varchar(max), @p1)"]);
});

// By default, SQL Server turns money into text with two decimals and a float with at most six
// digits. 12.5678 as money would become 12.57, and a search for 5678 would miss it. Style 2 keeps
// four decimals, and the format R writes as many digits as are needed to read the same number
// again; the fixed culture makes the decimal separator a point.
test.each([
    ["money", "CONVERT(nvarchar(max), c, 2)"],
    ["float", "FORMAT(c, 'R', 'en-US')"],
])("a part of a number is searched for in all digits of SQL Server's %s", async (type, text) => {
    const filter = { column: "c", is: "contained", value: "5678" } as const;
    const found = filterSql(explorerProviders.mssql, "c", column("c", type, "number"), filter, { parameters: [] });
    expect(found).toBe(`(${text} LIKE @p1 ESCAPE '!')`);
    expect(await errorsIn("mssql", `SELECT 1 FROM t WHERE ${found}`)).toEqual([]);
});

// A conversion to varchar uses the collation of its input, and for a parameter that is the
// database's. Without COLLATE inside the CONVERT, Ł and ź could be replaced before the comparison,
// and the page would begin at another place. With the column's UTF-8 collation, they are kept.
test("the next page after Łódź begins there, even if only the column and not the database can store its letters", async () => {
    const collate = "Latin1_General_100_CI_AS_SC_UTF8";
    const town: Column = { ...column("town", "varchar(9)", "text"), value: { from: "nothing" }, comment: "", options: { collate } };
    const table: Table = { ...describe("table", "sales", "t"), columns: [town], indexes: [], foreignKeys: [], checks: [] };
    const shape = tableShape("mssql", table, [{ name: "town", type: "varchar(9)", kind: "text" }], [table], []);
    // The table has no key, so the position after the last row consists of the sorted column
    // alone.
    const queries = new TableQueries({ engine: "mssql", place, shape });
    const [page] = queries.page({ filters: [], order: [{ column: "town" }] }, { values: ["Łódź"] }).statements;
    const { text } = page!(9);
    expect(text).toContain(`town > CONVERT(varchar(max), @p1 COLLATE ${collate})`);
    expect(await errorsIn("mssql", text)).toEqual([]);
});

/** A value as the statement contains it. */
function written(engine: EngineId, type: string, value: string): string | undefined {
    // The kind is "integer" for each type tried here, also for MySQL's tinyint(1), which is
    // written as a number although it receives a truth value.
    const columns = [column("id", "int", "integer"), column("own", type, "integer")];
    const table = changedTable({ engine, place, shape: { columns, key: [0], references: [], referencedBy: [] } });
    const edit: RowEdit = { name: "a", does: "update", key: ["7"], values: { own: value }, before: {} };
    const [sent] = writtenEdits(table, [edit]) as { sql?: string }[];
    // Takes what stands between the equals sign and WHERE. The result is undefined if the edit was
    // refused, and also if the written value contains a space.
    return / = (\S+) WHERE/.exec(sent?.sql ?? "")?.[1];
}

// PostgreSQL doesn't accept the text 5.00 for an integer, and MySQL has no separate truth values
// but stores 1 for true. The value has to be rewritten without changing its meaning.
test("numbers and truth values from other servers are written as the column's server reads them", () => {
    expect(written("pgsql", "int", "5.00")).toBe("5");
    expect(written("mssql", "int", "5.0000")).toBe("5");
    expect(written("mysql", "tinyint(1)", "true")).toBe("1");
});

// Converted to decimal(18,0), 1.5 would become 2, and a filter for 1.5 would find the rows with 2.
// So a number with more decimals than the column gets a type with enough of them, here one, while
// 2 can use the column's own type.
test("SQL Server doesn't round a number that it compares", () => {
    const column = { type: "decimal(18,0)", kind: "number" } as const;
    const sent = ["2", "1.5"].map((value) => explorerProviders.mssql.value(column, value, { parameters: [] }));
    expect(sent).toEqual(["CONVERT(decimal(18,0), @p1)", "CONVERT(decimal(38, 1), @p1)"]);
});

// The second condition compares the clock time that the table shows. The first is on the bare
// column, so that an index can help, and must not exclude any row that the second would accept:
// midnight at -14:00 is 14:00 UTC on the same day, later than midnight in any other zone.
test.each([
    ["mssql", "datetimeoffset(7)", "c < @ AND CONVERT(datetime2, c) < @"],
    ["oracle", "TIMESTAMP WITH TIME ZONE", "c < @ AND CAST(c AS TIMESTAMP(9)) < @"],
    ["oracle", "TIMESTAMP WITH LOCAL TIME ZONE", "c < @ AND CAST(c AT TIME ZONE DBTIMEZONE AS TIMESTAMP(9)) < @"],
] as const)("on %s, a day in a filter of %s is the one that the table shows", async (engine, type, wanted) => {
    const filter = { column: "c", is: "less", value: "2027-01-02" } as const;
    const found = filterSql(explorerProviders[engine], "c", column("c", type, "instant"), filter, { parameters: [] });
    // Replaces the time values of both engines by `@`, so that one expected text per type shows
    // just the structure of the condition.
    expect(found.replaceAll(/CONVERT\(datetimeoffset\(7\), @p\d, 121\)|timestamp '[^']+'/g, "@")).toBe(wanted);
    expect(await errorsIn(engine, `SELECT 1 FROM t WHERE ${found}`)).toEqual([]);
});

// Which treatment a column gets depends on two descriptions: its type in the schema, and the type
// under which the server sends it. For JSON and vectors, these differ because the server sends
// texts.
test("SQL Server sends JSON and vectors as texts, but can only shorten and sort converted ones, and no encrypted ones at all", () => {
    const columns = ["json", "vector(3)", "varchar(max)", "nvarchar(max)"].map((type, at): Column => ({
        name: `c${at}`,
        type,
        nullable: true,
        value: { from: "nothing" },
        comment: "",
        options: noOptions,
    }));
    const table: Table = { ...describe("table", "sales", "t"), columns, indexes: [], foreignKeys: [], checks: [] };
    // The nvarchar(max) column arrives as binary data, which is how an encrypted column looks to a
    // client without the key. It has to be selected as it is, so c3 stands below without
    // SUBSTRING.
    const sent = columns.map(({ name, type }) => ({
        name,
        ...(type === "nvarchar(max)"
            ? { type: "varbinary(max)", kind: "binary" as const }
            : { type: "varchar(max)", kind: "text" as const }),
    }));
    const queries = new TableQueries({ engine: "mssql", place, shape: tableShape("mssql", table, sent, [table], []) });
    const [page] = queries.page({ filters: [], order: [{ column: "c0" }] }, undefined).statements;
    // c2 is sent as varchar(max) and is one in the schema too, so it is shortened without being
    // converted first.
    const shown = ["CONVERT(nvarchar(max), c0)", "CONVERT(nvarchar(max), c1)", "c2"].map((value) => `SUBSTRING(${value}, 1, 100001)`);
    // The aliases are removed before comparing, as they don't matter here. ORDER BY has to repeat
    // the conversion, since SQL Server can't sort by a JSON column itself.
    expect(page!(9).text.replaceAll(/ AS "[^"]+"/g, "")).toBe(
        `SELECT TOP (9) ${shown.join(", ")}, c3 FROM sales.[Order]]s] ORDER BY CONVERT(nvarchar(max), c0)`,
    );
});

// Memory-optimized tables don't support lock hints such as UPDLOCK, and inside an explicit
// transaction they need snapshot isolation, which the SNAPSHOT hint provides.
test("tables that SQL Server keeps in memory are changed without locks", async () => {
    const table = changedTable({ engine: "mssql", place, shape: { ...shapes.mssql, isInMemory: true } });
    const edits: RowEdit[] = [
        { name: "", does: "insert", key: [], values: { id: "9" }, before: {} },
        { name: "", does: "update", key: ["9"], values: { state: "new" }, before: {} },
        { name: "", does: "delete", key: ["9"], values: {}, before: {} },
    ];
    const written = writtenEdits(table, edits).map((edit) => ("sql" in edit ? edit.sql : expect.fail(edit.problem)));
    // Reading rows in order to lock them is a separate statement of the provider, so it is checked
    // along with the edits.
    const locked = explorerProviders.mssql.locked({ select: "id", from: table.path, where: "id = 9" });
    for (const text of [...written, locked]) {
        expect(text).toContain("sales.[Order]]s] WITH (SNAPSHOT) ");
        // SET IDENTITY_INSERT takes a bare table name. The hint belongs only to the statement that
        // follows it, although both name the same table.
        expect(text).not.toMatch(/UPDLOCK|IDENTITY_INSERT \S+ WITH/);
        expect(await errorsIn("mssql", text), text).toEqual([]);
    }
});

// For PostgreSQL, `filterSql` recognizes the complete id and turns "contained" into "equal". With
// only a part of an id, it would keep LIKE there as well.
test("a complete id is compared as a whole, except in SQLite, which may store it in capitals", () => {
    const filter = { column: "id", is: "contained", value: "0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69" } as const;
    const [known, loose] = (["pgsql", "sqlite"] as const).map((engine) =>
        filterSql(explorerProviders[engine], "id", column("id", "uuid", "text"), filter, { parameters: [] }),
    );
    expect(known).toBe("id = $1");
    expect(loose).toContain("LIKE");
});

// In Oracle, `NAME <> ''` would be a comparison with NULL and find nothing, so `filterSql` answers
// with IS NOT NULL before it compares anything. In PostgreSQL, NULL does differ from an empty
// text, which is why the negated filter adds the rows with NULL.
test("in Oracle, where an empty text is NULL, a filter for other texts finds those", () => {
    const filter = { column: "NAME", is: "equal", not: true, value: "" } as const;
    const [own, usual] = (["oracle", "pgsql"] as const).map((engine) =>
        filterSql(explorerProviders[engine], "NAME", column("NAME", "text", "text"), filter, { parameters: [] }),
    );
    expect([own, usual]).toEqual(["NAME IS NOT NULL", "(NAME <> $1 OR NAME IS NULL)"]);
});

/**
 * The parameter list is thrown away, so a value that is sent as a parameter shows up only as `:1`,
 * and others as the literal itself.
 */
const oracleSql = (type: string, kind: ValueKind, value: string): string =>
    explorerProviders.oracle.value({ type, kind }, value, { parameters: [] });

test("Oracle gets complete times, and texts that equal a CHAR", () => {
    // Oracle's timestamp literals need a complete time, so missing parts are filled with zeros.
    // The cast back to DATE matters in comparisons: Oracle would otherwise convert the column to
    // TIMESTAMP, and an ordinary index on it would be of no use.
    expect(oracleSql("DATE", "timestamp", "2027-01-02")).toBe("CAST(timestamp '2027-01-02 00:00:00' AS DATE)");
    expect(oracleSql("TIMESTAMP", "timestamp", "2027-01-02T10:30")).toBe("timestamp '2027-01-02 10:30:00'");
    expect(oracleSql("TIMESTAMP WITH TIME ZONE", "instant", "2027-01-02 10:30:00.5 +01:00")).toBe(
        "timestamp '2027-01-02 10:30:00.5 +01:00'",
    );
    expect(oracleSql("TIMESTAMP WITH LOCAL TIME ZONE", "instant", "2027-01-02 10:30:00 Europe/Berlin")).toBe(
        "timestamp '2027-01-02 10:30:00 Europe/Berlin'",
    );
    // A literal has the type CHAR, so Oracle ignores the spaces with which a CHAR(5) is filled up.
    // Compared with a VARCHAR2 parameter, the stored value with its two spaces would not be equal.
    expect(oracleSql("CHAR(5)", "text", "a'b")).toBe("'a''b'");
    expect(oracleSql("XMLTYPE", "xml", "<a/>")).toBe("XMLTYPE('<a/>')");
    // Both columns have the kind "json", so the type has to decide between literal and parameter.
    expect([oracleSql("JSON", "json", "{}"), oracleSql("CLOB", "json", "{}")]).toEqual(["'{}'", ":1"]);
    // A parameter would lose letters that the database's own character set doesn't have.
    expect(oracleSql("NVARCHAR2(9)", "text", String.raw`Ł\'`)).toBe(String.raw`UNISTR('\0141\\''')`);
});

// A smalldatetime only holds whole minutes. Converted to it, 10:30:01 would become 10:30:00, and a
// comparison would treat the two as equal. The wider type datetime keeps the second.
test("SQL Server doesn't round the seconds away that a smalldatetime is compared with", () => {
    const column = { type: "smalldatetime", kind: "timestamp" } as const;
    expect(explorerProviders.mssql.value(column, "2027-01-02 10:30:01", { parameters: [] })).toBe("CONVERT(datetime, @p1, 121)");
});

// By default, SQL Server waits for a lock without limit. The scripted server lets each batch
// succeed except a SELECT, which it answers with error 1222, the one for an expired lock timeout.
// The schema `sys` counts as a system schema, whose structure is not looked up, so the functions
// of `metaInfo` fail the test if they are called.
test("if another session has locked a SQL Server table, its tab doesn't wait for ever, and says so", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const sent: string[] = [];
    const locked = say.message(1222, 16, "Lock request time out period exceeded.");
    const server = await startScriptedSqlServer((batch) => {
        sent.push(batch);
        return batch.startsWith("SELECT") ? Buffer.concat([locked, say.done({ last: true, failed: true })]) : say.done({ last: true });
    });
    const connection = { id: "s", name: "s", engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } as const;
    const sessions = openWatchedSessions(folder, { s: connection });
    const tables = new TabTables({
        open: sessions.open,
        targetOf: async () => ({ connection, secrets: {} }),
        metaInfo: { watch: expect.fail, objects: expect.fail, renew: expect.fail },
        annotations: { read: async () => ({ looseRelations: [] }) } as never,
    });
    const looking = tables.find("tab", { connection: "s", schema: "sys", name: "t" }, new AbortController().signal);
    await expect(looking).rejects.toThrow("Another session has locked the table");
    // The limit of 15 seconds has to be set before the first query, since it only applies to
    // statements that come after it.
    expect(sent[0]).toBe("SET LOCK_TIMEOUT 15000");
    // Everything is closed in the reverse order of its opening, so that nothing loses what it
    // still uses.
    await tables.end("tab");
    await sessions.end();
    server.end();
    rmSync(folder, { recursive: true });
});

/** Saves changes on a server that gives these answers, one after the other. */
async function saveOn(answers: Buffer[], shape: TableShape, edits: RowEdit[]): Promise<Saved> {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    // Each batch takes the next answer whatever it contains, so the answers must be in the order
    // in which the run sends its statements.
    const server = await startScriptedSqlServer(() => answers.shift());
    const sessions = openWatchedSessions(folder, { s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } });
    const session = await sessions.open("s");
    // The edits given here refer to no files, so a request to the file process would be a mistake
    // and is rejected.
    const run = new ChangeRun(
        session,
        changedTable({ engine: "mssql", place, shape }),
        { ask: () => Promise.reject(new Error("No files here.")) },
        new AbortController().signal,
        async () => {},
    );
    const saved = await run.save(edits, () => {});
    // An answer that is left over means that the run sent fewer batches than the test describes.
    expect(answers).toEqual([]);
    await session.close();
    await sessions.end();
    server.end();
    rmSync(folder, { recursive: true });
    return saved;
}

// A trigger's statements report row counts and results of their own over the same connection.
// Taking the first count or the first result would give a wrong number of changed rows or a wrong
// key.
test("on SQL Server, what triggers change and return is not taken for the row itself", async () => {
    // In order: the transaction begins, the old row is read, the update runs, a row with a given
    // key is inserted and its key read, a numbered row is inserted, all three rows are read back,
    // and the commit ends the transaction. The update reports 12 rows, but its own count follows
    // as the result 1.
    const answers = [
        Buffer.concat([say.transactionBegins(5), say.done({ last: true })]),
        textRows(["id", "state"], ["7", "open"]),
        Buffer.concat([say.done({ rows: 12, kind: "update" }), textRows([""], ["1"])]),
        // A new row with a given key.
        Buffer.concat([say.done({ rows: 3, kind: "insert" }), say.done({ rows: 1, kind: "insert", last: true })]),
        textRows(["id"], ["9"]),
        // A trigger returns rows before the new key.
        Buffer.concat([say.columns(["audit", types.nvarchar]), say.row(nvarchar("7")), say.done({ rows: 1 }), textRows(["id"], ["10"])]),
        textRows(
            ["id", "id", "state", "made", "data"],
            ["7", "7", "sold", made, "x"],
            ["9", "9", "new", made, "x"],
            ["10", "10", "next", made, "x"],
        ),
        Buffer.concat([say.transactionEnds("commit"), say.done({ last: true })]),
    ];
    // `before` agrees with the "open" that the second answer contains, so the row counts as
    // unchanged by others and no conflict arises.
    const edit: RowEdit = { name: "a", does: "update", key: ["7"], values: { state: "sold" }, before: { state: "open" } };
    const added: RowEdit = { name: "b", does: "insert", key: [], values: { id: "9", state: "new" }, before: {} };
    // Has no key, so it must be taken from the answer to the insert: 10 from the result called
    // `id`, not the 7 that the trigger's `audit` result returns first.
    const numbered: RowEdit = { name: "c", does: "insert", key: [], values: { state: "next" }, before: {} };
    // The rows read back begin with the key, by which they are assigned to the edits. It isn't
    // part of the values, so "7", "7", "sold" becomes "7", "sold".
    expect(await saveOn(answers, shapes.mssql, [edit, added, numbered])).toEqual({
        conflicts: [],
        rows: [
            { name: "a", values: ["7", "sold", made, "x"], cut: [] },
            { name: "b", values: ["9", "new", made, "x"], cut: [] },
            { name: "c", values: ["10", "next", made, "x"], cut: [] },
        ],
    });
});
