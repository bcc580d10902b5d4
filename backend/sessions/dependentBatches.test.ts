/*
 * Runs scripts of several batches against a scripted SQL Server and checks which batches still
 * reach it after one has failed. Each test hands a script to `received`, which starts the server,
 * opens a session, plans the script into steps, runs them and returns the batches that arrived
 * together with the log. The server chooses its answers by looking for words in a batch, so the
 * scripts in the tests and the patterns in the callback have to be changed together.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { planRun } from "../../language/console/consoleRun.ts";
import { say, startScriptedSqlServer, textRows } from "../../tools/scriptedSqlServer.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";

const error = (number: number, text: string): Buffer => say.message(number, 16, text);
const failed = say.done({ last: true, failed: true });

/** Runs a script on a server that refuses some of its batches, and returns what the server received. */
async function received(
    script: string,
    isCancelled = false,
): Promise<{ batches: string[]; log: string[]; last: string; failed: boolean | undefined }> {
    // Holds whatever arrives, including the `SELECT 1` with which the session asks whether the
    // server executes anything. No script has that as a batch of its own.
    const batches: string[] = [];
    let executes = true;
    const server = await startScriptedSqlServer((batch, conversation) => {
        batches.push(batch);
        // The cancel is issued while this question is unanswered, and the row follows 300 ms
        // later, so the run has to cope with an answer that comes after the cancel.
        if (batch === "SELECT 1" && isCancelled) {
            void sessions.handlers.cancel("tab");
            setTimeout(() => conversation.send(textRows([""], ["1"])), 300);
            return undefined;
        }
        // While `executes` is false, the question falls through to the last return and gets a
        // plain end without a row. That missing row is the only sign that nothing is executed.
        if (batch === "SELECT 1" && executes) {
            return textRows([""], ["1"]);
        }
        executes = /NOEXEC O/.test(batch) ? batch.includes("NOEXEC OFF") : executes;
        if (batch === "BEGIN TRAN") {
            return Buffer.concat([say.transactionBegins(1), say.done({ last: true })]);
        }
        // Rolls back without reporting an error, so the session can only tell from the batch's
        // text that something failed.
        if (batch.includes("CATCH")) {
            return Buffer.concat([say.transactionEnds("rollback"), say.done({ kind: "rollback", last: true })]);
        }
        // Here the server ends the transaction itself, unlike the refusal in the last return,
        // which leaves an open transaction open.
        if (batch.includes("'a'")) {
            return Buffer.concat([error(245, "Conversion failed."), say.transactionEnds("rollback"), failed]);
        }
        // 127 is the message's state. Severity 16 also makes the batch fail, while severity 10 is
        // mere information, so in that case the run must stop after a batch that succeeded.
        if (batch.includes("127")) {
            const isError = batch.includes("16,");
            return Buffer.concat([
                say.message(50_000, isError ? 16 : 10, "Rows were found.", 1, "", 127),
                say.done({ last: true, failed: isError }),
            ]);
        }
        // A batch such as `BEGIN TRAN SELECT missing` ends up here too: it is refused and no
        // transaction is ever reported, so only its text shows that later batches counted on one.
        return /missing|SELECT NULL/.test(batch) ? Buffer.concat([error(911, "Refused."), failed]) : say.done({ last: true });
    });
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const sessions = openWatchedSessions(folder, { s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } });
    await sessions.handlers.connect("tab", "s");
    const steps = await planRun(
        { text: script, engine: "mssql" },
        { ask: async () => undefined, read: () => Promise.reject(new Error("No files.")), variables: new Map() },
    );
    const { entries, state } = await sessions.run("tab", ...steps!.map(({ text, goesOn, times }) => ({ text, goesOn, times })));
    await sessions.end();
    server.end();
    rmSync(folder, { recursive: true });
    // Messages appear with their text and other entries with their kind, which is why the tests
    // can look for "done" in the same list.
    const log = entries.map((entry) => (entry.kind === "message" ? entry.text : entry.kind));
    return { batches, log, last: log.at(-1)!, failed: state.run?.failed };
}

/**
 * Five batches, of which the server refuses the INSERT. With `NULL` it matches `SELECT NULL` and
 * the transaction stays open; with `'a'` the server also rolls back. The DROP after it would then
 * destroy rows that were never copied.
 */
const moving = (values: string): string => `BEGIN TRAN
GO
CREATE TABLE dbo.Tmp_Orders (Id int NOT NULL)
GO
INSERT INTO dbo.Tmp_Orders SELECT ${values} FROM dbo.Orders
GO
DROP TABLE dbo.Orders
GO
COMMIT`;

// Each case has its name, its script and a pattern for the last log entry. Without a pattern, the
// DROP must reach the server.
test.each([
    ["its transaction is still open", moving("NULL"), /still open/],
    ["the server has rolled its transaction back", moving("'a'"), /isn't open/],
    ["their transaction began in the failed batch", "BEGIN TRAN SELECT missing\nGO\nDROP TABLE dbo.Orders\nGO\nCOMMIT", /isn't open/],
    [
        "it caught the failure and rolled their transaction back",
        "BEGIN TRAN\nGO\nBEGIN TRY INSERT a SELECT 1 END TRY BEGIN CATCH ROLLBACK END CATCH\nGO\nDROP TABLE dbo.Orders\nGO\nCOMMIT",
        /isn't open/,
    ],
    ["it should have moved on to another database", "SET NOCOUNT ON USE [missing]\nGO\nDROP TABLE dbo.Orders", /another database/],
    ["it has nothing to do with them", "DROP TABLE missing\nGO\nDROP TABLE dbo.Orders", undefined],
    ["the script wants to end", "RAISERROR('Rows were found.', 16, 127)\nGO\nDROP TABLE dbo.Orders", /state 127/],
    ["the script wants to end, without an error", "RAISERROR('Wrong.', 10, 127)\nGO\nDROP TABLE dbo.Orders", /state 127/],
    ["the batch is a trial run", "BEGIN TRAN SELECT missing ROLLBACK\nGO\nDROP TABLE dbo.Orders", undefined],
    ["the batch has its own transaction", "BEGIN TRAN SELECT missing COMMIT\nGO\nDROP TABLE dbo.Orders", undefined],
    [
        "the script itself turns them off",
        "BEGIN TRAN\nGO\nDROP VIEW missing\nGO\nIF @@ERROR <> 0 SET NOEXEC ON\nGO\nDROP TABLE dbo.Orders\nGO\nSET NOEXEC OFF\nGO\nPRINT 1",
        undefined,
    ],
    [
        "the failed batch itself turns them off",
        "BEGIN TRAN\nGO\nSELECT missing SET NOEXEC ON\nGO\nDROP TABLE dbo.Orders\nGO\nSET NOEXEC OFF\nGO\nROLLBACK",
        undefined,
    ],
    ["the script wants that", `:on error ignore\n${moving("NULL")}`, undefined],
])("SQL Server's batches after a failed one only run if they don't depend on it: %s", async (_, script, why) => {
    const { batches, last, failed } = await received(script);
    expect(batches.includes("DROP TABLE dbo.Orders")).toBe(why === undefined);
    // A run that was stopped must count as failed, even if no batch reported an error. For the
    // other cases this line checks nothing, since some of them contain a failed batch and still go
    // on.
    expect(failed || why === undefined).toBe(true);
    expect(last).toMatch(why ?? /done/);
});

test("A repeated batch that fails doesn't end its repetition, as in SQL Server's own tools", async () => {
    // The list is compared as a whole, so an additional query by the session would fail this test
    // too.
    expect((await received("DROP TABLE missing\nGO 3\nPRINT 1")).batches).toEqual([
        "DROP TABLE missing",
        "DROP TABLE missing",
        "DROP TABLE missing",
        "PRINT 1",
    ]);
});

test("After a script that stopped halfway, SQL Server executes statements again", async () => {
    const { batches } = await received(`:on error exit
BEGIN TRAN
GO
IF DB_NAME() <> 'Shop' BEGIN RAISERROR('The shop is missing.', 16, 1) SET NOEXEC ON END
GO
DROP TABLE dbo.Orders
GO
SET NOEXEC OFF`);
    expect(batches).not.toContain("DROP TABLE dbo.Orders");
    // If the session didn't send this after stopping, the server would go on accepting the user's
    // next statements without executing them.
    expect(batches.at(-1)).toBe("SET NOEXEC OFF");
});

test("While SQL Server executes nothing, the log says so, and not that batches are done", async () => {
    const { log } = await received("SET NOEXEC ON\nGO\nDELETE dbo.Orders\nGO\nDROP TABLE dbo.Orders\nGO\nSET NOEXEC OFF\nGO\nPRINT 1");
    // Five batches give four entries: the DELETE and the DROP must not leave a "done" of their
    // own.
    expect(log).toEqual([
        "done",
        expect.stringContaining("without executing"),
        expect.stringContaining("executes statements again"),
        "done",
    ]);
    // A script that never turns execution on again must end with the notice, not with "done".
    expect((await received("SET NOEXEC ON")).last).toMatch(/without executing/);
});

test("A cancel while Pelquin asks whether the server executes anything ends the run as cancelled", async () => {
    // The first batch mentions NOEXEC, which makes the session ask; the server's callback cancels
    // at that moment, before the DROP is sent.
    const { batches, log, failed } = await received("SET NOEXEC OFF\nGO\nDROP TABLE dbo.Orders", true);
    expect(batches).not.toContain("DROP TABLE dbo.Orders");
    expect(log.at(-1)).toBe("Cancelled.");
    expect(failed).toBe(true);
});
