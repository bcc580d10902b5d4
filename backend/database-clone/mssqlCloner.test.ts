// Tests everything that doesn't need a SQL Server: the order of the statements, whether each is valid SQL, and how the answers are handled.
import { expect, test } from "vitest";
import { scriptMakers } from "../../language/scripts.ts";
import { exampleMssqlCatalog } from "../../tools/exampleCatalogs.ts";
import { nvarchar, say, startScriptedSqlServer, types } from "../../tools/scriptedSqlServer.ts";
import { mssqlBulkTableQueries, mssqlQueries } from "../mssqlQueries.ts";
import { cloneDatabase } from "./cloneDatabase.ts";
import type { ClonePart } from "./cloneTypes.ts";

/** Rows may omit their last values. */
function answer(rows: readonly (readonly (string | null)[])[], width = Math.max(1, ...rows.map((row) => row.length))): Buffer {
    // At least one column is described even without rows, so `answer([])` is a valid empty result.
    // With rows of two and one values, the width is 2, and the shorter row gets a null at its end.
    const columns = Array.from({ length: width }, (_, at) => at);
    return Buffer.concat([
        say.columns(...columns.map((): [string, Buffer] => ["", types.nvarchar])),
        ...rows.map((row) => say.row(...columns.map((at) => nvarchar(row[at] ?? null)))),
        say.done({ rows: rows.length, last: true }),
    ]);
}
const done = say.done({ last: true });

/**
 * The message carries the text, and the `failed` flag on the closing part ends the statement as an
 * error.
 */
const refused = (text: string): Buffer => Buffer.concat([say.message(208, 16, text), say.done({ failed: true, last: true })]);

/** The errors that our own editor finds in a statement. */
async function errorsIn(text: string): Promise<unknown[]> {
    // The check runs in steps and hands over its result as the generator's return value. A
    // `for...of` loop would drop that value, so the steps are taken by hand until `done`.
    const reading = (await scriptMakers.mssql())(text).check();
    let step = reading.next();
    while (!step.done) {
        step = reading.next();
    }
    return [...step.value.errors];
}

/** Clones a database on a server that refuses some statements. */
async function cloneUnless(refuse: (batch: string) => Buffer | undefined) {
    // Holds each batch that isn't a catalog query, in the order of arrival, including the refused
    // ones.
    const statements: string[] = [];
    const questions = Object.values({ ...mssqlQueries, ...mssqlBulkTableQueries });
    // The keys are the exact query texts, so a catalog query gets its example rows only if the
    // cloner sends it unchanged.
    const catalog = new Map(
        await Promise.all(
            questions.map(async ({ text }): Promise<[string, Buffer]> => [
                text,
                answer((await exampleMssqlCatalog({ text })) as string[][]),
            ]),
        ),
    );
    const server = await startScriptedSqlServer((batch) => {
        const known = catalog.get(batch);
        if (known) {
            return known;
        }
        // Recorded before any answer is chosen, so the counts below include the current batch: 1
        // means that it is sent for the first time.
        statements.push(batch);
        // Asked before the standard answers, so a test can also use `refuse` to give rows of its
        // own instead of an error.
        const refusal = refuse(batch);
        if (refusal) {
            return refusal;
        }
        if (batch.includes("snapshot_isolation_state")) {
            return answer([["1", "1", "100"]]);
        }
        if (batch === "BEGIN TRANSACTION") {
            return Buffer.concat([say.transactionBegins(5), done]);
        }
        // The first reading of the customers breaks off after one row. The cloner has to roll back
        // and read again, and row 10 must not be copied twice.
        if (batch.startsWith("SELECT Id, Name") && statements.filter((text) => text === batch).length === 1) {
            return Buffer.concat([
                say.columns(["Id", types.nvarchar], ["Name", types.nvarchar]),
                say.row(nvarchar("10"), nvarchar("Zoë's")),
                say.message(1205, 13, "Deadlocked."),
                say.done({ failed: true, last: true }),
            ]);
        }
        if (batch.startsWith("SELECT Id, Name")) {
            return answer([
                ["10", "Zoë's"],
                ["11", null],
            ]);
        }
        // The 8 has to come back in `RESTART WITH 8`, and of the two numbers for the identity
        // column below, the 14 in `RESEED, 14`.
        if (batch.includes("sys.sequences")) {
            return answer([["dbo", "Numbers", "8"]]);
        }
        if (batch.includes("sys.identity_columns")) {
            return answer([["dbo", "Customers", "14", "15"]]);
        }
        // The first value is the number of rows, the second stands for their content. Customers
        // gives 2 and 5 at first, then 2 and 7, which must be reported as different values. Orders
        // gives 0 and 5 each time, so it counts as equal.
        if (batch.startsWith("SELECT COUNT_BIG")) {
            const isLater = statements.filter((text) => text === batch).length > 1;
            return answer([[batch.includes("Customers") ? "2" : "0", batch.includes("Customers") && isLater ? "7" : "5"]]);
        }
        return batch.startsWith("SELECT") ? answer([]) : done;
    });
    const connection = { id: "s", name: "s", engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa", tls: "off" } as const;
    const target = { connection, secrets: {} };
    const parts: ClonePart[] = [];
    // Source and copy are on the same scripted server, so `statements` shows reading and writing
    // in one common order. The empty list of tables still copies both of them.
    const outcome = await cloneDatabase(
        { source: target, copy: { server: target, name: "shop copy" }, tables: [], withRights: false },
        async (part) => void parts.push(part),
        new AbortController().signal,
    );
    server.end();
    return { outcome, statements, checked: parts.flatMap((part) => (part.is === "checked" ? part : [])) };
}

test("tables of SQL Server that can't be created are reported, and all others are copied", async () => {
    const { outcome, checked } = await cloneUnless((batch) =>
        batch.startsWith("CREATE TABLE sales.Orders") ? refused("Cannot find data type json.") : undefined,
    );
    // The full stop of the server's message gives way to a colon and the statement that failed.
    expect(outcome.notes.join("\n")).toContain("Cannot find data type json: CREATE TABLE sales.Orders");
    expect(checked.map(({ table, check }) => [table.name, check.rows, check.difference])).toEqual([
        ["Customers", 2, "Same number of rows, but different values"],
        ["Orders", 0, "Its rows couldn't be copied: Cannot find data type json."],
    ]);
});

test.each([
    [["GeneralPurpose", "GP_S_Gen5_1"], " (EDITION = 'GeneralPurpose', SERVICE_OBJECTIVE = 'GP_S_Gen5_1')"],
    [["Standard", "ElasticPool", "small ones"], " (SERVICE_OBJECTIVE = ELASTIC_POOL (NAME = [small ones]))"],
    [[], ""],
])("on Azure, a copy costs as much as its original: %s", async (tier, words) => {
    // Both answers go through `refuse`, though neither is a refusal. The empty tier becomes a row
    // with a single null, for which no options may be written.
    const { outcome, statements } = await cloneUnless((batch) =>
        batch.startsWith("SELECT OBJECT_ID") ? answer([["-1"]]) : batch.includes("o.service_objective") ? answer([tier]) : undefined,
    );
    const made = statements.find((text) => text.startsWith("CREATE DATABASE"))!;
    expect(made).toBe(`CREATE DATABASE [shop copy] COLLATE Latin1_General_CI_AS${words}`);
    expect(await errorsIn(made)).toEqual([]);
    // A note about the service tier is expected only where the statement couldn't name one.
    expect(outcome.notes.join().includes("service tier")).toBe(words === "");
});

test("a SQL Server database is copied with its structure, exact rows, keys and counters, and differences are reported", async () => {
    // Only the view fails. Everything after it, such as the trigger and the counters, must still
    // be made.
    const { outcome, statements, checked } = await cloneUnless((batch) =>
        batch.startsWith("CREATE VIEW") ? refused("Invalid object name 'gone'.") : undefined,
    );
    // Compares the whole list, so an additional note fails the test too.
    expect(outcome.notes).toEqual([
        "The copy has a single file group, and its tables aren't partitioned.",
        "Invalid object name 'gone': CREATE VIEW sales.Totals AS SELECT 1 AS Total",
        "The function dbo.Tax is left out: it is encrypted or isn't written in SQL, or your login isn't allowed to read its text.",
    ]);
    expect(checked).toEqual([
        {
            is: "checked",
            table: { schema: "dbo", name: "Customers" },
            check: { rows: 2, difference: "Same number of rows, but different values" },
        },
        { is: "checked", table: { schema: "sales", name: "Orders" }, check: { rows: 0 } },
    ]);
    // Parts of statements in the order they must first appear; others may come between them. The
    // rows of Customers are inserted only after Orders is done, because the first attempt failed.
    const inOrder = [
        "CREATE DATABASE [shop copy] COLLATE Latin1_General_CI_AS",
        "SET COMPATIBILITY_LEVEL = 100",
        "SET READ_COMMITTED_SNAPSHOT ON",
        "CREATE TYPE dbo.Email",
        "CREATE TYPE dbo.Ids",
        "CREATE TABLE dbo.Customers",
        "SET IDENTITY_INSERT dbo.Customers ON",
        // The first attempt leaves no transaction behind.
        "IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION; SET IDENTITY_INSERT dbo.Customers OFF",
        "ALTER TABLE sales.Orders DROP PERIOD FOR SYSTEM_TIME",
        "SELECT Id, Customer, Since, Until FROM sales.Orders",
        "ALTER TABLE sales.Orders ADD PERIOD FOR SYSTEM_TIME (Since, Until)",
        "INSERT INTO dbo.Customers (Id, Name) VALUES (N'10', N'Zoë''s'); INSERT INTO dbo.Customers (Id, Name) VALUES (N'11', NULL);",
        "CREATE INDEX IX_Orders",
        "ALTER TABLE sales.Orders WITH NOCHECK ADD CONSTRAINT CK_Total",
        "ADD CONSTRAINT FK_Orders",
        "CREATE TRIGGER sales.OnOrder",
        "NOCHECK CONSTRAINT FK_Orders",
        "SET (SYSTEM_VERSIONING = ON",
        "ALTER SEQUENCE dbo.Numbers RESTART WITH 8",
        "DBCC CHECKIDENT (N'dbo.Customers', RESEED, 14)",
    ];
    const places = inOrder.map((wanted) => statements.findIndex((text) => text.includes(wanted)));
    // Checked separately, because a missing statement at the start of the list would give -1,
    // which still counts as sorted: -1, 3, 5.
    expect(places).not.toContain(-1);
    expect(places).toEqual(places.toSorted((one, other) => one - other));

    // Refused statements are checked as well, since they were recorded. The text is passed as the
    // message, so a failure shows which statement is wrong.
    for (const text of statements.filter((batch) => !batch.includes("@p1"))) {
        expect(await errorsIn(text), text).toEqual([]);
    }
});
