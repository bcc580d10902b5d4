/*
 * Checks the time window by itself, then the whole collection against a scripted SQL Server on
 * this computer. The server chooses its answer by words in the batch, and a flag makes the file
 * queries fail between two collections in the same session.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { say, startScriptedSqlServer, textRows } from "../../tools/scriptedSqlServer.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { collectDeadlocks, resolveWindow } from "./deadlockCollectorService.ts";

const now = Date.parse("2027-01-02T12:00:00Z");

test("a time window ends at the server's current time", () => {
    // The end is exclusive, so it lies 1 ms after `now`; otherwise an event at exactly 12:00 would
    // be lost.
    expect(resolveWindow(24, now)).toEqual({ from: "2027-01-01T12:00:00.000Z", to: "2027-01-02T12:00:00.001Z" });
    expect(resolveWindow(undefined, now).from).toBe("1970-01-01T00:00:00.000Z");
    expect(() => resolveWindow(0, now)).toThrow("0 hours");
    // NaN fails every comparison, so it is refused only because the check negates the accepted
    // range.
    expect(() => resolveWindow(Number.NaN, now)).toThrow("NaN hours");
});

/**
 * The process id matters: together with the time, it decides whether two events are the same
 * deadlock.
 */
const event = (at: string, process: string): [string, string] => [
    at,
    `<event name="xml_deadlock_report" timestamp="${at}"><data name="xml_report"><value><deadlock><victim-list/><process-list><process id="${process}"/></process-list><resource-list/></deadlock></value></data></event>`,
];

test("deadlocks from files and memory are listed once each, newest first, and one source is enough", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const asked: string[] = [];
    let areFilesThere = true;
    const server = await startScriptedSqlServer((batch) => {
        asked.push(batch);
        if (batch.includes("SERVERPROPERTY")) {
            // Any edition but 5 would do, as that one ends the collection with an error.
            return textRows(["now", "edition"], [String(now), "3"]);
        }
        if (batch.includes("ring_buffer")) {
            return textRows(
                ["at", "event"],
                event("2027-01-01T08:00:00.000Z", "old"),
                event("2027-01-02T08:00:00.000Z", "a"),
                event("2027-01-02T11:59:59.000Z", "c"),
            );
        }
        if (!areFilesThere) {
            return Buffer.concat([say.message(25_718, 16, "The log file name is invalid."), say.done({ last: true, failed: true })]);
        }
        // Only the query for the oldest event contains MIN; its answer becomes `since`.
        return batch.includes("MIN(")
            ? textRows(["at"], ["2026-12-30T00:00:00.000Z"])
            : textRows(["at", "event"], event("2027-01-02T08:00:00.000Z", "b"), event("2027-01-02T08:00:00.000Z", "a"));
    });
    const sessions = openWatchedSessions(folder, { s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" } });
    const session = await sessions.open("s");
    const collect = (): ReturnType<typeof collectDeadlocks> => collectDeadlocks((statement) => session.rows(statement), 24);

    const { report, ...rest } = await collect();
    expect(rest).toEqual({ count: 3, isCut: false, since: Date.parse("2026-12-30") });
    // "a" and "b" have the same time. Files are read first and sorting is stable, so they keep the
    // files' order.
    expect([...report.matchAll(/<process id="(.)"/g)].map(([, id]) => id)).toEqual(["c", "b", "a"]);
    areFilesThere = false;
    // Only memory is left, with "a" and "c" inside the window.
    expect(await collect()).toMatchObject({ count: 2, isCut: false });

    for (const text of new Set(asked)) {
        expect(await errorsIn("mssql", text), text).toEqual([]);
    }
    await session.close();
    await sessions.end();
    server.end();
    rmSync(folder, { recursive: true });
});
