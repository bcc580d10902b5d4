/*
 * Runs three steps against a scripted SQL Server that refuses the second one. It checks the
 * returned refusal, the steps that were announced and the exact statements that reached the
 * server.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { say, startScriptedSqlServer } from "../../tools/scriptedSqlServer.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import type { DesignStep } from "./designTypes.ts";
import { runSteps } from "./runSteps.ts";

test("SQL Server rolls everything back when it refuses a statement", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const asked: string[] = [];
    const done = say.done({ last: true });
    // One answer is used up per request, so their order must match the statements in `asked`: lock
    // timeout, begin, first step, refused second step, rollback.
    const answers = [
        done,
        Buffer.concat([say.transactionBegins(5), done]),
        done,
        Buffer.concat([say.message(5074, 16, "Phone is in use."), say.done({ last: true, failed: true })]),
        Buffer.concat([say.transactionEnds("rollback"), done]),
    ];
    const server = await startScriptedSqlServer((text) => {
        asked.push(text);
        return answers.shift();
    });
    const sessions = openWatchedSessions(folder, { s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } });
    const session = await sessions.open("s");
    const steps = ["first", "second", "third"].map((sql): DesignStep => ({ sql, does: "change", about: sql }));
    const told: number[] = [];
    // The structure number is undefined because only SQLite has one. Any other value would end the
    // run as outdated before the first step.
    const refused = await runSteps(session, "mssql", steps, new AbortController().signal, (step) => told.push(step), undefined);
    // `done` is 0 although the first step ran, because the rollback undid it.
    expect(refused).toMatchObject({ step: { sql: "second" }, done: 0, error: { message: "Phone is in use." } });
    // A step is announced before it runs, so the refused one is included and the third isn't.
    expect(told).toEqual([0, 1]);
    expect(asked).toEqual(["SET LOCK_TIMEOUT 5000", "BEGIN TRANSACTION", "first", "second", "IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION"]);
    await sessions.end();
    server.end();
    rmSync(folder, { recursive: true });
});
