/*
 * Checks what Pelquin sends to SQL Server, and logs, once a batch in a script has failed, rolled
 * back, been cancelled or turned off execution. The scripts go through the same planning as in the
 * console and then to a scripted server that answers by the text of each batch. Since this server
 * records whatever arrives, the tests can tell whether a later batch, mostly a DROP TABLE, was
 * held back.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { planRun } from "../../language/console/consoleRun.ts";
import { say, startScriptedSqlServer, textRows } from "../../tools/scriptedSqlServer.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";

/** Runs a script on a server that refuses some of its batches, and returns what the server received. */
async function received(
    script: string,
    isCancelled = false,
): Promise<{ batches: string[]; log: string[]; last: string; failed: boolean | undefined; pendingRows: number | undefined }> {
    const batches: string[] = [];
    // Stands for the server's NOEXEC setting, which outlasts the batch that changes it.
    let executes = true;
    const server = await startScriptedSqlServer((batch, conversation) => {
        batches.push(batch);
        // The cancel goes out while the answer is held back for 300 ms, so it arrives in the
        // middle of the question. `sessions` is declared further down, but no batch comes in
        // before it is connected.
        if (batch === "SELECT 1" && isCancelled) {
            void sessions.handlers.cancel("tab");
            setTimeout(() => conversation.send(textRows([""], ["1"])), 300);
            return undefined;
        }
        // One row means that statements are executed. With NOEXEC on, the same query falls through
        // to the last answer, which completes without rows.
        if (batch === "SELECT 1" && executes) {
            return textRows([""], ["1"]);
        }
        executes = /NOEXEC O/.test(batch) ? batch.includes("NOEXEC OFF") : executes;
        if (batch === "BEGIN TRAN") {
            return Buffer.concat([say.transactionBegins(1), say.done({ last: true })]);
        }
        if (batch.includes("CATCH")) {
            return Buffer.concat([say.transactionEnds("rollback"), say.done({ kind: "rollback", last: true })]);
        }
        // Three rows change before the transaction begins and three after it. Only the second
        // three are uncommitted, so the tests expect 3 and not 6.
        if (batch.startsWith("UPDATE")) {
            const update = say.done({ rows: 3, kind: "update" });
            return Buffer.concat([update, say.transactionBegins(1), say.done(), update, say.done({ last: true })]);
        }
        // The message has severity 10 and the batch doesn't fail, so only the state 127 can stop
        // the script.
        if (batch.includes("127")) {
            return Buffer.concat([say.message(50_000, 10, "Wrong.", 1, "", 127), say.done({ last: true })]);
        }
        return batch.includes("missing")
            ? Buffer.concat([say.message(911, 16, "Refused."), say.done({ last: true, failed: true })])
            : say.done({ last: true });
    });
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const sessions = openWatchedSessions(folder, { s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } });
    await sessions.handlers.connect("tab", "s");
    // None of the scripts includes a file or asks for a variable, so these stubs are enough.
    const steps = await planRun(
        { text: script, engine: "mssql" },
        { ask: async () => undefined, read: () => Promise.reject(new Error("No files.")), variables: new Map() },
    );
    const { entries, state } = await sessions.run("tab", ...steps!.map(({ text, goesOn, times }) => ({ text, goesOn, times })));
    await sessions.end();
    server.end();
    rmSync(folder, { recursive: true });
    const log = entries.map((entry) => (entry.kind === "message" ? entry.text : entry.kind));
    return { batches, log, last: log.at(-1)!, failed: state.run?.failed, pendingRows: state.pendingRows };
}

// The last column matches the final log entry if the script must stop. With undefined, the script
// must go on to its DROP TABLE. The server answers both CATCH batches with the same rollback, so
// the different outcomes come from the scripts' text.
test.each([
    ["an error", "SELECT missing\nGO\nDROP TABLE dbo.Orders", /^The run stopped here\.$/],
    ["an error within a transaction", "BEGIN TRAN\nGO\nSELECT missing\nGO\nDROP TABLE dbo.Orders\nGO\nCOMMIT", /still open/],
    [
        "an error that it caught before it rolled back",
        "BEGIN TRAN\nGO\nBEGIN TRY INSERT a SELECT 1 END TRY BEGIN CATCH ROLLBACK END CATCH\nGO\nDROP TABLE dbo.Orders\nGO\nCOMMIT",
        /been rolled back/,
    ],
    [
        "no error, and rolls back in any case",
        "BEGIN TRAN\nGO\nBEGIN TRY EXEC a END TRY BEGIN CATCH PRINT 1 END CATCH ROLLBACK\nGO\nDROP TABLE dbo.Orders",
        undefined,
    ],
    ["a message that ends the script", "RAISERROR('Wrong.', 10, 127)\nGO\nDROP TABLE dbo.Orders", /stopped here/],
    ["an error that the script ignores", ":on error ignore\nSELECT missing\nGO\nDROP TABLE dbo.Orders", undefined],
    [
        "an error after which it turned off the others",
        "SELECT missing SET NOEXEC ON\nGO\nDROP TABLE dbo.Orders\nGO\nSET NOEXEC OFF\nGO\nPRINT 1",
        undefined,
    ],
])("Whether a SQL Server script ends with a batch that has %s", async (_, script, why) => {
    const { batches, last, failed } = await received(script);
    expect(batches.includes("DROP TABLE dbo.Orders")).toBe(why === undefined);
    // This script rolls back on purpose, so its run succeeds. The other runs count as failed, even
    // where the error is ignored.
    const isTrial = script.includes("END CATCH ROLLBACK");
    expect(failed).toBe(!isTrial);
    expect(last).toMatch(why ?? /done/);
});

// Without the stop, the server would receive the batch three times and then the PRINT.
test("A repetition ends with its first failure", async () => {
    expect((await received("SELECT missing\nGO 3\nPRINT 1")).batches).toEqual(["SELECT missing"]);
});

test("While SQL Server executes nothing, the log says so, and not that batches are done", async () => {
    // The DELETE and the DROP TABLE leave no entry between the two notices, as nothing was done.
    const { log } = await received("SET NOEXEC ON\nGO\nDELETE dbo.Orders\nGO\nDROP TABLE dbo.Orders\nGO\nSET NOEXEC OFF\nGO\nPRINT 1");
    expect(log).toEqual([
        "done",
        expect.stringContaining("without executing"),
        expect.stringContaining("executes statements again"),
        "done",
    ]);
    expect((await received("SET NOEXEC ON")).last).toMatch(/without executing/);
});

test("A cancel while Pelquin asks whether the server executes anything ends the run as cancelled", async () => {
    // SET NOEXEC OFF makes the session ask with SELECT 1, and the cancel arrives during that
    // question.
    const { batches, log, failed } = await received("SET NOEXEC OFF\nGO\nDROP TABLE dbo.Orders", true);
    expect(batches).not.toContain("DROP TABLE dbo.Orders");
    expect(log.at(-1)).toBe("Cancelled.");
    expect(failed).toBe(true);
});

// A failed INSERT leaves the count at 3. A failed procedure may have changed rows before its
// error, so the count is then unknown.
test.each([
    ["UPDATE a SET b = 1 BEGIN TRAN UPDATE a SET b = 2", 3],
    [":on error ignore\nUPDATE a SET b = 1 BEGIN TRAN UPDATE a SET b = 2\nGO\nINSERT missing SELECT 1", 3],
    [":on error ignore\nUPDATE a SET b = 1 BEGIN TRAN UPDATE a SET b = 2\nGO\nEXEC missing", undefined],
])("Rows count as uncommitted if they were changed since the transaction began, also after an error: %j", async (script, rows) => {
    expect((await received(script)).pendingRows).toBe(rows);
});
