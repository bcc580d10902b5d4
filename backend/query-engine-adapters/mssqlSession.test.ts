/*
 * Runs sessions against a scripted server on this machine and compares what they tell with what
 * the script sent. `open` starts the server, connects to it and registers both for the cleanup
 * after the last test. The script gets the text of each batch and answers with prepared bytes, or
 * with undefined to leave the batch running. `recordRun` runs a batch and yields whether it worked
 * and, in order, its results, counts and messages. Tests that cancel a batch first wait briefly so
 * that it is under way.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, expect, test } from "vitest";
import { certifiedName, hasOpenssl, makeCertificate } from "../../tools/certificate.ts";
import { recordRun } from "../../tools/recordRun.ts";
import { nvarchar, say, startScriptedSqlServer, types, type Script } from "../../tools/scriptedSqlServer.ts";
import { allSqlServerValues, sqlServerValues } from "../../tools/sqlServerValues.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { openMssqlSession } from "./mssqlSession.ts";

const ends: (() => unknown)[] = [];
afterAll(() => ends.forEach((end) => end()));

type Options = Parameters<typeof startScriptedSqlServer>[1];

/**
 * The default `onLost` fails the test, so a test that expects a loss passes its own. Other
 * properties override those of the saved connection below, for instance `tls`.
 */
async function open(
    script: Script,
    { onLost = (why: string): void => expect.fail(why), ...more }: Partial<SavedConnection> & { onLost?: (why: string) => void } = {},
    options?: Options,
): Promise<EngineSession> {
    const server = await startScriptedSqlServer(script, options);
    ends.push(server.end);
    const connection: SavedConnection = {
        id: "s",
        engine: "mssql",
        name: "s",
        host: "127.0.0.1",
        port: server.port,
        user: "sa",
        tls: "off",
        ...more,
    };
    const session = await openMssqlSession({ connection, secrets: { password: "secret" } }, onLost);
    ends.push(() => session.close());
    return session;
}

const done = say.done({ last: true });
const refused = (number: number, text: string): Buffer =>
    Buffer.concat([say.message(number, 14, text), say.done({ failed: true, last: true })]);

test("each value is read exactly as the server has it, with its type", async () => {
    // The driver parses one packet at a time, so packets of 3 bytes split every value.
    const session = await open((_batch, { send }) => void send(allSqlServerValues, 3));
    const { told } = await recordRun(session, "all");
    expect(told).toMatchObject([{ rows: [sqlServerValues.map((case_) => case_[4])], state: "complete" }]);
    expect("columns" in told[0]! && told[0].columns.map(({ type, kind }) => [type, kind])).toEqual(
        sqlServerValues.map(([type, kind]) => [type, kind]),
    );
    expect(session).toMatchObject({ server: "SQL Server 2022 (16.0.4105.2)", number: "57" });
});

const oneColumn = say.columns(["a", types.nvarchar]);
const oneRow = (value: string) => Buffer.concat([oneColumn, say.row(nvarchar(value))]);

test("results, counts and messages arrive in the server's order, and errors have a position", async () => {
    const session = await open(() =>
        Buffer.concat([
            say.message(0, 0, "printed first"),
            oneRow("1"),
            say.done({ rows: 1 }),
            say.message(50_000, 10, "raised between", 3),
            say.done({ rows: 4, kind: "update" }),
            oneRow("2"),
            say.done({ rows: 1, kind: "insert" }),
            oneRow("3"),
            say.message(8134, 16, "Divide by zero error encountered.", 2),
            say.done({ failed: true }),
            say.message(208, 16, "Invalid object name 'dbo.nowhere'.", 2),
            say.message(547, 16, "The INSERT statement conflicted.", 12, "dbo.add_order"),
            oneColumn,
            say.done({ rows: 0 }),
            say.columns(["JSON_F52E2B61-18A1-11d1-B105-00805F49916B", types.nvarchar]),
            say.row(nvarchar('[{"a":')),
            say.row(nvarchar("1}]")),
            say.done({ rows: 2, last: true }),
        ]),
    );
    const text = "select 1 as one\nselect 1/0 from nowhere";
    const { worked, told } = await recordRun(session, text);
    expect(worked).toBe(false);
    expect(told).toMatchObject([
        { severity: "info", text: "printed first" },
        { rows: [["1"]], state: "complete" },
        { severity: "info", text: "raised between", code: "50000" },
        { changed: 4 },
        { rows: [["2"]], state: "complete" },
        { changed: 1 },
        { rows: [["3"]], state: "cut off" },
        { severity: "error", code: "8134", place: { from: 16, to: text.length } },
        { severity: "error", code: "208", place: { from: 32, to: text.length } },
        { severity: "error", code: "547", detail: "In dbo.add_order, line 12" },
        { rows: [], state: "complete" },
        { rows: [['[{"a":1}]']], state: "complete" },
    ]);
});

test("if a trigger rolls back, its error contains the trigger's reason", async () => {
    const session = await open(() =>
        Buffer.concat([
            say.message(50_000, 10, "Employees can't be deleted.", 9, "HumanResources.dEmployee"),
            say.message(3609, 16, "The transaction ended in the trigger. The batch has been aborted."),
            say.done({ failed: true, last: true }),
        ]),
    );
    const { told } = await recordRun(session, "DELETE FROM Employee");
    // The trigger's message has severity 10, so it is shown as information of its own. Because it
    // names a trigger, its text is also remembered and added to error 3609.
    expect(told).toMatchObject([{ severity: "info" }, { severity: "error", detail: "It said: Employees can't be deleted." }]);
});

test("an error in the text of a procedure is marked there", async () => {
    const session = await open(() =>
        Buffer.concat([
            say.message(137, 15, 'Must declare the scalar variable "@b".', 3, "dbo.total"),
            say.done({ failed: true, last: true }),
        ]),
    );
    const text = "-- sums up\nALTER PROCEDURE total AS\nSELECT @b";
    expect((await recordRun(session, text)).told).toMatchObject([{ code: "137", place: { from: text.length - 2, to: text.length } }]);
    const call = `${"/* sums up */\n".repeat(40)}EXEC total`;
    expect((await recordRun(session, call)).told).toMatchObject([{ code: "137", detail: "In dbo.total, line 3" }]);
});

test("the session keeps track of its transaction and database", async () => {
    // The batches here are keywords instead of SQL: each picks its answer. Apart from "which", any
    // other text gets `done`.
    const answers: Record<string, Buffer> = {
        begin: Buffer.concat([say.transactionBegins(77), done]),
        insert: say.done({ rows: 3, kind: "insert", last: true }),
        commit: Buffer.concat([say.transactionEnds("commit"), done]),
        rollback: Buffer.concat([say.transactionEnds("rollback"), say.done({ kind: "rollback", last: true })]),
        deadlock: Buffer.concat([
            say.message(1205, 13, "Deadlocked."),
            say.transactionEnds("rollback"),
            say.done({ kind: "update", failed: true, last: true }),
        ]),
        fault: say.done({ failed: true, last: true }),
        use: Buffer.concat([say.database("shop"), say.message(5701, 10, "Changed database context to 'shop'."), done]),
    };
    // "which" returns the transaction that the request carried, which shows that the session sends
    // back the 77 that the server announced.
    const session = await open((batch, { transaction }) =>
        batch === "which" ? Buffer.concat([oneRow(String(transaction)), say.done({ rows: 1, last: true })]) : (answers[batch] ?? done),
    );
    const run = async (text: string) => (await recordRun(session, text)).told;
    expect([session.transaction(), session.database()]).toEqual(["none", "master"]);
    await run("begin");
    await session.ping();
    expect(session.transaction()).toBe("open");
    expect(await run("which")).toMatchObject([{ rows: [["77"]] }]);
    await run("insert");
    expect(await run("deadlock")).toMatchObject([
        { severity: "error", code: "1205" },
        { severity: "warning", text: "The server has rolled the transaction back: the 3 rows that it had changed have been restored." },
    ]);
    expect(session.transaction()).toBe("none");
    await run("begin");
    await run("insert");
    // Unlike after the deadlock, the statement that ends is itself a rollback, so the loss of the
    // 3 rows was asked for and needs no warning.
    expect(await run("rollback")).toEqual([]);
    await run("begin");
    await run("commit");
    expect(session.transaction()).toBe("none");
    expect(await run("use")).toEqual([]);
    // The end is marked as failed, but no error message comes before it. The batch must still tell
    // an error.
    expect(await run("fault")).toMatchObject([{ severity: "error" }]);
    expect(session.database()).toBe("shop");
});

test("the server pauses while rows can't be stored, and a cancelled batch leaves the session unchanged", async () => {
    const many = Buffer.concat([
        oneColumn,
        ...Array<Buffer>(100_000).fill(say.row(nvarchar("a value"))),
        say.done({ rows: 100_000, last: true }),
    ]);
    const session = await open((batch) => (batch === "many" ? many : batch === "wait" ? undefined : done));
    let resting = false;
    let rowsWhileResting = 0;
    const { told } = await recordRun(session, "many", (row) => {
        // Counted before `resting` is set, so row 1000 itself is left out and just rows that
        // arrive while its promise is pending count.
        rowsWhileResting += Number(resting);
        resting ||= row === 1000;
        return row === 1000 ? wait(200).then(() => void (resting = false)) : undefined;
    });
    expect(rowsWhileResting).toBe(0);
    expect("rows" in told[0]! && told[0].rows.length).toBe(100_000);
    for (const text of ["wait", "many"]) {
        // "wait" never gets an answer, while "many" is stuck at row 10 with a promise that never
        // settles. Cancelling has to end both, the second although its request is paused.
        const running = recordRun(session, text, (row) => (row === 10 ? new Promise(() => {}) : undefined));
        await wait(100);
        session.cancel();
        expect(await running).toMatchObject({ worked: false });
        // Rows or messages left over from the cancelled batch would show up in this one.
        expect(await recordRun(session, "select 1")).toEqual({ worked: true, told: [] });
    }
});

test("if a cancel ends the transaction, that is said at once and not with the next statement", async () => {
    const session = await open((batch, conversation) => {
        // These bytes are sent when the batch is cancelled, here the news that the transaction is
        // gone.
        conversation.lastWords = say.transactionEnds("rollback");
        return batch === "wait" ? undefined : Buffer.concat([say.transactionBegins(7), say.done({ rows: 3, kind: "insert", last: true })]);
    });
    await recordRun(session, "begin, insert");
    const running = recordRun(session, "wait");
    await wait(100);
    session.cancel();
    // The first message says that the batch was stopped. The second comes from the extra check of
    // the transaction after a cancel, since the driver doesn't report the end of the cancelled
    // statement.
    expect((await running).told).toMatchObject([{ severity: "info" }, { text: expect.stringContaining("3 rows") as string }]);
    expect(session.transaction()).toBe("none");
    // A warning held back until now would come before this count.
    expect((await recordRun(session, "begin, insert")).told).toEqual([{ changed: 3 }]);
});

test("what a batch has changed before it is cancelled is reported, even if the server only says so then", async () => {
    const session = await open((_batch, conversation) => {
        const rows = Buffer.concat([oneRow("1"), say.done({ rows: 1 })]);
        // The update had finished before the cancel, so its 3 rows count. The row of the select
        // arrives too late: the driver drops it, and no result is expected below.
        conversation.lastWords = Buffer.concat([say.transactionBegins(7), say.done({ rows: 3, kind: "update" }), rows]);
        return undefined;
    });
    const running = recordRun(session, "begin, update, select, wait");
    await wait(100);
    session.cancel();
    expect((await running).told).toMatchObject([{ changed: 3 }, { severity: "info" }]);
    expect(session.transaction()).toBe("open");
});

test("actual plans follow the results, and nothing is sent between two batches with plans", async () => {
    const plan = `<ShowPlanXML xmlns="http://schemas.microsoft.com/sqlserver/2004/07/showplan" Version="1.5"/>`;
    const batches: string[] = [];
    const session = await open((batch) => {
        batches.push(batch);
        return batch.startsWith("SET")
            ? done
            : Buffer.concat([
                  oneRow("1"),
                  say.done({ rows: 1 }),
                  oneRow(plan),
                  say.done({ rows: 1 }),
                  say.message(8134, 16, "Divide by zero."),
                  say.done({ failed: true, last: true }),
              ]);
    });
    const { worked, told } = await recordRun(session, { text: "select 1", withPlan: true });
    expect(worked).toBe(false);
    // Both results have a single column, and the first value decides: just the second begins like
    // a plan, so its column gets the type "plan".
    expect(told).toMatchObject([{ rows: [["1"]] }, { columns: [{ type: "plan", kind: "xml" }], rows: [[plan]] }, { severity: "error" }]);
    await recordRun(session, { text: "select @@rowcount", withPlan: true });
    await recordRun(session, "select 3");
    await recordRun(session, "select 4");
    expect(batches).toEqual(["SET STATISTICS XML ON", "select 1", "select @@rowcount", "SET STATISTICS XML OFF", "select 3", "select 4"]);
});

test("the certificate is checked as the connection requires, and no password is sent before that", async ({ skip }) => {
    skip(!hasOpenssl, "openssl is not installed");
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    ends.push(() => rmSync(folder, { recursive: true }));
    const proof = makeCertificate(folder);
    const authorities = proof.certificate;
    // `more` is spread after `tls`, so the first case replaces "verify" with "encrypt" and needs
    // no authority. The others keep "verify" and name the self-signed certificate as its own
    // authority.
    for (const more of [{ tls: "encrypt" }, { authorities }, { authorities, serverName: certifiedName }] as const) {
        const session = await open(() => done, { tls: "verify", ...more }, { proof });
        expect((await recordRun(session, "select 1")).worked).toBe(true);
    }
    await expect(open(() => done, { tls: "verify" }, { proof })).rejects.toThrow("self-signed certificate");
    // The authority is known here, so the name alone must lead to the refusal.
    await expect(open(() => done, { tls: "verify", authorities, serverName: "other.example.test" }, { proof })).rejects.toThrow(
        "other.example.test",
    );
    // Without `proof` the server offers no TLS. The check sits in front of the sign-in packet, so
    // the error comes before the password would go out.
    await expect(open(() => done, { tls: "encrypt" })).rejects.toThrow("The server doesn't support encryption.");
    const refusal = refused(18_456, "Login failed for user 'sa'.");
    await expect(open(() => done, {}, { refuses: () => refusal })).rejects.toMatchObject({
        message: "Login failed for user 'sa'.",
        code: "18456",
    });
});

test("only connections that ask for a replica may lead to one, unless the server accepts nothing else", async () => {
    const announced: boolean[] = [];
    // Returns undefined, which lets the sign-in go on. In the third call below, what follows `??`
    // therefore decides.
    const note = (onlyReads: boolean): undefined => void announced.push(onlyReads);
    await open(() => done, { readOnly: true }, { refuses: note });
    await open(() => done, { readOnly: true, usesReplica: true }, { refuses: note });
    await open(() => done, {}, { refuses: (onlyReads) => note(onlyReads) ?? (onlyReads ? undefined : refused(978, "Only for readers.")) });
    // The third connection leaves two entries: false is refused with 978, and the second try
    // announces true.
    expect(announced).toEqual([false, true, false, true]);
});

test("a session that the server ends is reported as lost once, and waiting calls fail", async () => {
    const reasons: string[] = [];
    const session = await open(
        (_batch, { hangUp }) => {
            setTimeout(hangUp, 50);
            return undefined;
        },
        { onLost: (why) => reasons.push(why) },
    );
    await expect(recordRun(session, "select 1")).rejects.toThrow("connection");
    await expect(recordRun(session, "select 1")).rejects.toThrow();
    expect(reasons).toHaveLength(1);
});

test("after an error that makes the server end the session, no other batch seems to be running", async () => {
    const session = await open(
        (_batch, { hangUp }) => {
            // The answer is sent before this, so the hang-up falls into the pause of up to 5000 ms
            // that follows an error of severity 20 or more.
            setTimeout(hangUp, 50);
            return Buffer.concat([say.message(50_000, 20, "Wrong server."), say.done({ failed: true, last: true })]);
        },
        { onLost() {} },
    );
    // If the batch returned false as soon as it ended, the next one would meet the loss. While it
    // waits, the lost connection rejects this one.
    await expect(recordRun(session, "raiserror('Wrong server.', 20, 1) with log")).rejects.toThrow("ended the connection");
});
