// What can be tested without SQL Server and Oracle: that the rows arrive, that the statements are valid SQL, and how the answers are
// handled.
import { expect, test } from "vitest";
import { scriptMakers } from "../../language/scripts.ts";
import { nvarchar, say, startScriptedSqlServer, types } from "../../tools/scriptedSqlServer.ts";
import { Lifeline } from "../query-engine-adapters/lifeline.ts";
import type { OracleFailure, OraclePort, OracleValue } from "../query-engine-adapters/oraclePort.ts";
import { createOracleSession } from "../query-engine-adapters/oracleSession.ts";
import { runImport } from "./importRunner.ts";
import type { ImportColumn, ImportTarget, LeftOutRow, RowSource } from "./importTypes.ts";
import { columnFacts } from "./writers/mssqlColumns.ts";
import { openWriter } from "./writers/openWriter.ts";
import { makeOracleWriter } from "./writers/oracleWriter.ts";

/**
 * Builds a complete answer with one result set. The first row decides how many columns are
 * announced, so at least one row is needed and all rows must have the same length. The columns
 * have empty names because only their order counts here.
 */
const answer = (...rows: (string | null)[][]): Buffer =>
    Buffer.concat([
        say.columns(...rows[0]!.map((): [string, Buffer] => ["", types.nvarchar])),
        ...rows.map((row) => say.row(...row.map(nvarchar))),
        say.done({ rows: rows.length, last: true }),
    ]);
const done = say.done({ last: true });

async function* sourceOf(rows: (string | null)[][]): RowSource {
    yield { lines: rows.map((_, row) => row + 2), rows, leftOut: [] };
}

/**
 * Parses each statement with the editor's own parser for the engine and expects no errors. The
 * check is a generator whose result is its return value, which a for-of loop would drop, so the
 * steps are taken by hand until `done`. The statement is passed as the message, so a failure shows
 * which one is wrong.
 */
async function expectValid(engine: "mssql" | "oracle", statements: readonly string[]): Promise<void> {
    const makeScript = await scriptMakers[engine]();
    for (const text of statements) {
        const reading = makeScript(text).check();
        let step = reading.next();
        while (!step.done) {
            step = reading.next();
        }
        expect(step.value.errors, text).toEqual([]);
    }
}

test("SQL Server receives exact texts, converts them itself, and reports the rows that it refuses", async () => {
    const columns: ImportColumn[] = [
        { name: "id", type: { kind: "integer", bits: 32 } },
        { name: "odd]name", type: { kind: "text", length: 20 } },
        { name: "made", type: { kind: "timestamp" } },
        { name: "old", type: { kind: "text", length: 5 } },
        { name: "twice", type: { kind: "integer", bits: 32 } },
        { name: "data", type: { kind: "binary" } },
        { name: "total", type: { kind: "decimal", precision: 38, scale: 10 } },
    ];
    // The scripted reply to the query on sys.columns, one row per column of the table. Only
    // "twice" ends in "0", and it is the one column that the INSERT expected below leaves out,
    // although its values are still sent with the others.
    const facts = [
        ["id", "int", "4", "10", "0", null, "1", "1"],
        ["odd]name", "nvarchar", "40", "0", "0", "Latin1_General_CI_AS", "0", "1"],
        ["made", "datetime", "8", "23", "3", null, "0", "1"],
        ["old", "varchar", "5", "0", "0", "Latin1_General_CI_AS", "0", "1"],
        ["twice", "int", "4", "10", "0", null, "0", "0"],
        ["data", "varbinary", "16", "0", "0", null, "0", "1"],
        ["total", "decimal", "17", "38", "10", null, "0", "1"],
    ];
    // This has 28 digits before the point and 10 after it, the full 38 of the column. A JavaScript
    // number keeps about 17, so the text would come out changed if any step turned it into a
    // number.
    const exact = "-1234567890123456789012345678.0123456789";
    const rows = Array.from({ length: 8 }, (_, at) => [String(at), "Zoë 😀", "2026-04-03 07:58:00", null, null, "00ff", exact]);
    // One text is empty while other cells are null, so the comparison of the loaded rows also
    // shows that the two stay distinct on their way.
    rows[6]![1] = "";
    const statements: string[] = [];
    const loaded: (string | null)[][] = [];
    const server = await startScriptedSqlServer(
        (batch) => {
            statements.push(batch);
            // Tested before sys.columns, so a batch that mentions both gets this answer.
            if (batch.includes("default_constraints")) {
                return answer(["id", "(NEXT VALUE FOR [dbo].[Numbers])"]);
            }
            if (batch.includes("sys.columns")) {
                return answer(...facts);
            }
            if (batch.includes("BEGIN TRANSACTION")) {
                return Buffer.concat([say.transactionBegins(5), done]);
            }
            if (batch.startsWith("SELECT row, problem")) {
                const text =
                    "Violation of UNIQUE KEY constraint 'UQ'. Cannot insert duplicate key in object 'dbo.t'. The duplicate key value is (5).";
                return answer(["-1", null, "2", null], ["3", "0", null, null], ["5", null, "2627", text]);
            }
            return done;
        },
        { onBulkRows: (rows) => loaded.push(...rows) },
    );
    const leftOut: LeftOutRow[] = [];
    const connection = { id: "s", name: "s", engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa", tls: "off" } as const;
    const outcome = await runImport(
        { target: { connection, secrets: {} }, schema: "dbo", table: "t", isNew: true },
        columns,
        sourceOf(rows),
        { stopsAtBadRow: false },
        async (progress) => void leftOut.push(...progress.leftOut),
        new AbortController().signal,
    );
    server.end();
    // Each row arrives with its index in front, which is what lets the server's report name a row.
    // All seven texts follow unchanged, including those for "twice".
    expect(loaded).toEqual(rows.map((row, at) => [String(at), ...row]));
    expect(outcome).toMatchObject({ written: 4, leftOut: 2, notes: [expect.stringContaining("2 more rows")] });
    expect(leftOut).toEqual([
        { line: 5, column: "id", value: "3", why: "Not a valid int" },
        { line: 7, why: "A row with the key (5) already exists" },
    ]);
    // All eight rows travel in a single bulk load, and it goes to the temporary table #rows, not
    // to dbo.t. The server then converts the texts when it copies them from there.
    expect(statements.filter((text) => text.startsWith("insert bulk"))).toEqual([expect.stringContaining("#rows")]);
    // The statement with a parameter is sent in another form.
    const plain = statements.filter((text) => !text.startsWith("insert bulk") && !text.includes("@p1"));
    // The bulk statement and those with a parameter are left out of the recorded list, so the text
    // of columnFacts is added from its source to be parsed as well.
    await expectValid("mssql", [...plain, columnFacts.text]);
    // An open transaction that has created a table keeps others from listing the tables.
    const firstWith = (part: string): number => statements.findIndex((text) => text.includes(part));
    expect(firstWith("CREATE TABLE dbo.t")).toBeLessThan(firstWith("BEGIN TRANSACTION"));
    // The sequence's name is taken from the default of "id", (NEXT VALUE FOR [dbo].[Numbers]). The
    // statement has to come directly before COMMIT, when the rows are already in the table. The
    // doubled quotes are there because it is itself part of a quoted string.
    expect(firstWith("ALTER SEQUENCE '' + N''[dbo].[Numbers]")).toBe(firstWith("COMMIT") - 1);
    const inserts = statements.filter((text) => text.includes("INSERT INTO"));
    // Inside brackets, a closing bracket in a name must be doubled, so odd]name becomes
    // [odd]]name].
    expect(inserts[0]).toContain("INSERT INTO dbo.t (id, [odd]]name], made, old, data, total)");
    // Databases that come from SQL Server 2008 don't know TRY_CONVERT.
    expect(inserts[0]).toContain("TRY_CAST(c0 AS int)");
    // Once the server has ended the transaction, every further insert would be permanent.
    expect(inserts.filter((text) => !text.startsWith("IF @@TRANCOUNT = 0"))).toEqual([]);
});

/**
 * Makes an error that has its code both at the start of the message and as a property.
 */
const failed = (code: string, message: string): OracleFailure => Object.assign(new Error(`${code}: ${message}`), { code });

// Error 2627 also occurs in the test above, where it costs one row. Here the server reports a
// rollback with it, so no earlier row is left either and going on with the next row would make no
// sense. The import must reject instead of listing a row as left out.
test("a trigger error that ends SQL Server's transaction ends the import with the server's message", async () => {
    const why = "Violation of PRIMARY KEY constraint 'PK_log'.";
    const server = await startScriptedSqlServer((batch) => {
        if (batch.includes("sys.columns")) {
            return answer(["id", "int", "4", "10", "0", null, "0", "1"]);
        }
        if (batch.includes("BEGIN TRANSACTION")) {
            return Buffer.concat([say.transactionBegins(5), done]);
        }
        // The order is that of a real failure: first the error message, then the end of the
        // transaction, then the final token marked as failed.
        return batch.includes("INSERT INTO")
            ? Buffer.concat([say.message(2627, 14, why), say.transactionEnds("rollback"), say.done({ last: true, failed: true })])
            : done;
    });
    const connection = { id: "s", name: "s", engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa", tls: "off" } as const;
    // The promise is kept without `await`, so that the expectation below can receive its
    // rejection.
    const importing = runImport(
        { target: { connection, secrets: {} }, schema: "dbo", table: "t", isNew: false },
        [{ name: "id", type: { kind: "integer", bits: 32 } }],
        sourceOf([["1"], ["2"]]),
        { stopsAtBadRow: false },
        async () => {},
        new AbortController().signal,
    );
    await expect(importing).rejects.toThrow(why);
    server.end();
});

test("Oracle receives a complete batch at once, converts the texts itself, and reports the rows that it refuses", async () => {
    const columns: ImportColumn[] = [
        { name: "ID", type: { kind: "decimal", precision: 10, scale: 0 } },
        { name: "Odd name", type: { kind: "text", length: 20 } },
        { name: "DAY", type: { kind: "date" } },
        { name: "MADE", type: { kind: "timestamp", digits: 0 } },
        { name: "EXACT", type: { kind: "timestamp", digits: 9, hasZone: true } },
        { name: "PAID", type: { kind: "boolean" } },
        { name: "DATA", type: { kind: "binary" } },
        { name: "TWICE", type: { kind: "integer", bits: 32 } },
        { name: "NOTES", type: { kind: "text", length: 4000, unit: "utf16" } },
    ];
    const statements: string[] = [];
    const sent: OracleValue[][] = [];
    const port: OraclePort = {
        version: "19.21.0.0.0",
        number: "41",
        codePage: "CP1252",
        async execute(text) {
            statements.push(text);
            const rows = text.includes("data_default")
                ? [["ID", '"HR"."ISEQ$$_7".nextval']]
                : text.includes("all_tab_cols")
                  ? [["TWICE"]]
                  : text.includes("LISTAGG")
                    ? [["SYS_C007", "ID"]]
                    : text.includes("SESSIONTIMEZONE")
                      ? [["Europe/Berlin"]]
                      : [];
            // `splice(0)` hands over all rows and empties the list, so the second call returns
            // nothing and the reader stops.
            return { results: [{ columns: [], next: async () => rows.splice(0), close: async () => {} }], changed: 0, isFaulty: false };
        },
        // The row numbers count within the rows that were sent. Since the first of the six added
        // rows is refused beforehand, 1, 2 and 3 here are the added rows 2, 3 and 4.
        async executeMany(text, rows) {
            statements.push(text);
            sent.push(...rows);
            return [
                { row: 1, failure: failed("ORA-12899", 'value too large for column "HR"."T"."Odd name" (actual: 25, maximum: 20)') },
                { row: 2, failure: failed("ORA-02290", "check constraint (HR.ID_POSITIVE) violated") },
                { row: 3, failure: failed("ORA-00001", "unique constraint (HR.SYS_C007) violated") },
            ];
        },
        changeRows: async () => [],
        readOutput: async () => [],
        inTransaction: () => true,
        schema: () => "HR",
        ping: async () => {},
        interrupt: async () => {},
        close: async () => {},
    };
    // Losing the connection isn't part of this test, so it fails at once if the lifeline reports
    // that.
    const session = createOracleSession(port, new Lifeline((why) => expect.fail(why)));
    const connection = { id: "o", name: "o", engine: "oracle" } as const;
    const target: ImportTarget = { target: { connection, secrets: {} }, schema: "HR", table: "T", isNew: true };
    const writer = await openWriter(target, new AbortController().signal, async () => session, makeOracleWriter(target, columns));
    // The last text has 3999 letters for a column of 4000 and must pass, although it takes 7998
    // bytes in UTF-8.
    const row = ["1", "Zoë", "2026-04-03", "2026-04-03 07:58:00", "2026-04-03 07:58:00+05:30", "true", "00ff", "2", "ä".repeat(3999)];
    const long = "ä".repeat(2001);
    // `with` returns a changed copy, so `row` itself stays the same and can be added twice, the
    // second time as the duplicate.
    writer.add([
        row.with(1, long),
        row,
        row.with(0, "2").with(4, "2026-04-03 07:58:00"),
        row.with(0, "-3").with(4, "2026-04-03 07:58:00.123456789 +05:30"),
        row,
        row.with(1, "Łódź"),
    ]);
    // `take` returns a function, and calling that sends the batch. Rows 0 and 5 are refused before
    // sending, rows 2 to 4 by the server, and the result has both kinds merged in the order of the
    // rows.
    expect(await writer.take()()).toEqual([
        { row: 0, column: "Odd name", value: long, why: "Too long for the column" },
        { row: 2, column: "Odd name", value: "Zoë", why: "Too long for the column" },
        { row: 3, why: "Breaks the check ID_POSITIVE" },
        { row: 4, column: "ID", value: "1", why: "A row with this ID already exists" },
        { row: 5, column: "Odd name", value: "Łódź", why: "The database's character set doesn't have all its letters" },
    ]);
    // Four of the six rows were sent, with 8 values for 9 columns since TWICE is missing. Times
    // get a fraction and a zone in one fixed form, true becomes "1", and "00ff" becomes two bytes.
    expect(
        sent.map((values) => [values[0], values[4], values[5], Buffer.from(values[6] as Uint8Array).toString("hex"), values.length]),
    ).toEqual([
        ["1", "2026-04-03 07:58:00.0 +05:30", "1", "00ff", 8],
        ["2", "2026-04-03 07:58:00.0 Europe/Berlin", "1", "00ff", 8],
        ["-3", "2026-04-03 07:58:00.123456789 +05:30", "1", "00ff", 8],
        ["1", "2026-04-03 07:58:00.0 +05:30", "1", "00ff", 8],
    ]);
    expect(await writer.commit()).toEqual([]);
    // The name is the default '"HR"."ISEQ$$_7".nextval' without its ending. One more statement
    // follows this one.
    expect(statements.at(-2)).toContain(`'"HR"."ISEQ$$_7"' INTO counter`);
    // Oracle commits by itself when a table is created, so a rollback can't remove a new table.
    // Undoing therefore has to drop it, and this works even after the commit.
    await writer.undo();
    expect(statements.at(-1)).toBe("DROP TABLE HR.T PURGE");
    await expectValid("oracle", statements);
});
