/*
 * Checks that waiting sessions are matched with the sessions that block them, in two ways. The
 * first test makes real sessions block each other on a temporary MariaDB server and reads the
 * result through the session provider; it is skipped if no server could be started. The second
 * needs no server and feeds made-up locks and states to the functions that work out waits without
 * the performance schema.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { startMariadb } from "../../tools/mariadb.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { heldLock, waitsForTables, wantedLocks } from "./mysqlTableLocks.ts";
import { mysqlSessionProvider } from "./providers/mysqlSessionProvider.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-tableLocks-"));
/**
 * The server fills its list of metadata locks only while this instrument is on.
 */
const server = await startMariadb(folder, "--performance-schema=ON", "--performance-schema-instrument=wait/lock/metadata/sql/mdl=ON");
const sessions = openWatchedSessions(join(folder, "user"), {
    root: { engine: "mysql", host: "127.0.0.1", port: server?.port, user: "root", database: "test" },
});
afterAll(async () => {
    await sessions.end();
    server?.process.kill("SIGKILL");
    rmSync(folder, { recursive: true, force: true });
});

test.runIf(server)(
    "the session that blocks a table is named for every kind of lock, even if the lock no longer has a session",
    async () => {
        const reader = await sessions.open("root");
        await reader.query("create table invoice (id int primary key, n int)");
        await reader.query("insert into invoice values (1, 0)");
        const change = "update invoice set n = 1 where id = 1";
        // Each case pairs the statements that take a lock with one that must then wait. In the
        // last case both updates change the same row, so the wait is for a row and not for the
        // table.
        for (const [holds, wants] of [
            [["flush tables with read lock"], change],
            [["lock tables invoice read"], change],
            [["lock tables invoice write"], "select * from invoice"],
            [["start transaction", "select * from invoice"], "alter table invoice comment 'x', algorithm=copy"],
            [["do get_lock('till', 0)"], "do get_lock('till', 60)"],
            [
                ["xa start 'half'", "update invoice set n = n + 10 where id = 1", "xa end 'half'", "xa prepare 'half'"],
                "update invoice set n = 2 where id = 1",
            ],
        ] as const) {
            // Each case has two sessions of its own, so no lock or open transaction carries over
            // to the next.
            const [holder, waiter] = [await sessions.open("root"), await sessions.open("root")];
            const [[holderId], [waiterId]] = [
                (await holder.rows("select connection_id()"))[0]!,
                (await waiter.rows("select connection_id()"))[0]!,
            ];
            for (const text of holds) {
                await holder.query(text);
            }
            // Only the XA case has four statements, so the number tells it apart.
            const isPrepared = holds.length === 4;
            if (isPrepared) {
                // A prepared XA transaction outlives its session and keeps its locks. The blocker
                // is then listed as session 0.
                await holder.close();
            }
            // This isn't awaited, because it can't finish before the lock is released. Catching
            // the error keeps a failed statement from becoming an unhandled rejection in the
            // meantime.
            const waiting = waiter.query(wants).catch((error: Error) => error);
            const list = async () => mysqlSessionProvider.list((statement) => reader.rows(statement));
            const blocking = isPrepared ? "0" : holderId;
            // The statement needs a moment to reach the server and start waiting, so the list is
            // asked repeatedly. The exact comparison also rules out additional pairs.
            await expect
                .poll(async () => (await list()).waits.map((wait) => [wait.waiting, wait.blocking]), {
                    interval: 200,
                    message: holds.join("; "),
                })
                .toEqual([[waiterId, blocking]]);
            if (isPrepared) {
                expect((await list()).sessions.find(({ id }) => id === "0")?.statement).toBe("XA ROLLBACK 'half';");
                await reader.query("xa rollback 'half'");
            } else {
                expect(
                    (await mysqlSessionProvider.details((statement) => reader.rows(statement), { id: String(holderId), started: "" }))
                        .locks,
                ).not.toEqual([]);
                await holder.close();
            }
            // By now the rollback or the closed holder has released the lock, so the waiting
            // statement can finish.
            await waiting;
            await waiter.close();
        }
    },
);

test("documented: without the performance schema, blocking sessions are found from the locks and from what others are doing", () => {
    const held = [
        heldLock({ session: "7", mode: "MDL_SHARED_READ", kind: "Table metadata lock", schema: "shop", object: "invoice" }),
        heldLock({ session: "8", mode: "MDL_SHARED_UPGRADABLE", kind: "Table metadata lock", schema: "shop", object: "invoice" }),
        heldLock({ session: "5", mode: "MDL_SHARED_READ", kind: "Table metadata lock", schema: "shop", object: "stock" }),
    ];
    const state = "Waiting for table metadata lock";
    const wanted = [
        { id: "8", state, statement: "alter table `invoice` add x int" },
        { id: "9", state, statement: "select * from shop.invoice" },
    ].flatMap((session) => wantedLocks(session, held));
    // Session 8 wants an exclusive lock and waits for 7, which reads the table; its own lock
    // doesn't count. No held lock stops the read of session 9, but the exclusive request of 8 goes
    // first, so 9 waits for 8. Session 5 appears nowhere, as neither statement names `stock`.
    expect(waitsForTables([...held, ...wanted]).map(({ waiting, blocking }) => [waiting, blocking])).toEqual([
        ["8", "7"],
        ["9", "8"],
    ]);
});
