/*
 * Runs back-end sessions against real PostgreSQL and MariaDB servers, and in one case against a
 * scripted process that loses the session. Tests that need a server are skipped if it isn't
 * available. The sessions share one registry and one temporary folder: "shop" reaches PostgreSQL,
 * while "near" and "far" reach the same MariaDB, "far" through a local forwarder that delays
 * connections. Usually a second session watches the server's own list of statements, to prove that
 * something really started or stopped there.
 */
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { connect, createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, expect, test } from "vitest";
import { Cancelled } from "../../desktop/cancelled.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import type { Processes } from "../processes/processes.ts";
import { openBackendSession, UnsentError } from "./backendSession.ts";
import type { SessionOrder, SessionReport } from "./protocol.ts";

const server = await databaseServer("postgresql");
const mariadb = await databaseServer("mariadb");
/** Forwards to MariaDB. Every connection except the first is delayed by more time than an idle session has to disconnect. */
let connections = 0;
/**
 * Both sockets need an error handler: a connection reset without one would throw outside any test
 * and end the run.
 */
const farAway = createServer((client) => {
    setTimeout(
        () => client.pipe(connect(mariadb!.port, "127.0.0.1").on("error", () => {})).pipe(client.on("error", () => {})),
        connections++ === 0 ? 0 : 1000,
    );
}).listen(0, "127.0.0.1");
// The port is chosen by the system, so `address()` below has none to give until the server
// listens.
await once(farAway, "listening");
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const sessions = openWatchedSessions(folder, {
    shop: { engine: "pgsql", host: "127.0.0.1", port: server?.port, user: "postgres", database: "postgres" },
    near: { engine: "mysql", host: "127.0.0.1", port: mariadb?.port, user: "root" },
    far: { engine: "mysql", host: "127.0.0.1", port: (farAway.address() as AddressInfo).port, user: "root" },
});
// The sessions end first, because "far" still runs through the forwarder and result files are kept
// in the folder.
afterAll(async () => {
    await sessions.end();
    farAway.close();
    rmSync(folder, { recursive: true });
});

test.runIf(server)("a statement stopped by a signal also stops on the server, even if that signal opened the session", async () => {
    const given = new AbortController();
    const own = await sessions.open("shop", undefined, given.signal);
    const stopped = own.query("select pg_sleep(60) as stopped", { signal: given.signal });
    const watcher = await sessions.open("shop");
    // The watcher's own text also contains "as stopped", so it has to leave out its own process.
    const atWork = "select count(*) from pg_stat_activity where state = 'active' and query like '%as stopped%' and pid <> pg_backend_pid()";
    await expect.poll(() => watcher.rows(atWork)).toEqual([["1"]]);
    given.abort(new Cancelled());
    await expect(stopped).rejects.toThrow(Cancelled);
    // No polling is needed: the rejection arrives only after the server has answered the stopped
    // statement, or after the session was given up, which the next check rules out.
    expect(await watcher.rows(atWork)).toEqual([["0"]]);
    expect(own.isLost()).toBe(false);
    // The caller closed the session, so a waiting statement must not be repeated in another one.
    const closed = Promise.allSettled([own.query("select pg_sleep(60)"), own.query("select 1")]);
    // The first statement may be running and the second still waiting for its turn. Both paths
    // must give the plain closing error.
    await Promise.all([own.close(), watcher.close()]);
    expect(await closed).not.toContainEqual(expect.objectContaining({ reason: expect.any(UnsentError) as UnsentError }));
});

test("a statement that never reached the server can be repeated in another session", async () => {
    const standing = { transaction: "none", pendingRows: 0, database: "", number: "" } as const;
    // Answers the opening normally and any later order with a loss while idle, which means that
    // the statement was never received.
    const start = (_: string, report: (given: SessionReport) => void): object => ({
        order: (given: SessionOrder) =>
            report(
                given.do === "open" ? { is: "opened", server: "", number: "", standing } : { is: "lost", why: "No answer", wasIdle: true },
            ),
        ended: new Promise(() => {}),
    });
    const target = { connection: { id: "a", name: "A", engine: "pgsql", tls: "off" }, secrets: {} } as const;
    const session = await openBackendSession({ start } as unknown as Processes, target);
    await expect(session.query("select 1")).rejects.toThrow(UnsentError);
});

test.runIf(mariadb)("closing a session first stops its statement, even on a distant server", async () => {
    const [far, near] = [await sessions.open("far"), await sessions.open("near")];
    // The server goes on waiting for a lock even when its client has gone.
    await near.query("create database closing");
    await near.query("create table closing.product (price int)");
    // This lock keeps the update below waiting on the server until it is stopped.
    await near.query("lock tables closing.product write");
    const atWork = "select count(*) from information_schema.processlist where info like 'update closing%'";
    const stopped = far.query("update closing.product set price = 1");
    // `close` rejects the statement while nothing awaits it, and an unhandled rejection would fail
    // the run.
    stopped.catch(() => {});
    await expect.poll(() => near.rows(atWork)).toEqual([["1"]]);
    await far.close();
    // `close` waits at most 1 s, as long as the forwarder's delay, so the stop may finish
    // afterwards. The lock must stay until then, or the update could simply complete and vanish
    // from the list.
    await expect.poll(() => near.rows(atWork)).toEqual([["0"]]);
    await near.query("unlock tables");
    await near.query("drop database closing");
    await near.close();
});

test.runIf(mariadb)("MySQL's counts of changed rows are correct, and a closed tab leaves no result files", async () => {
    await sessions.handlers.connect("tab", "near");
    const { entries } = await sessions.run(
        "tab",
        "create temporary table test.numbers (number int primary key)",
        "insert ignore into test.numbers values (1), (2), (1)",
        "select row_count()",
    );
    // The second 1 is a duplicate and is ignored, so 2 of 3 rows count. `row_count()` refers to
    // the statement just before it, so any extra statement sent in between would spoil it.
    expect(sessions.rows(entries.at(-1))).toEqual([["2"]]);
    // The second START commits what the first one began.
    const changes = ["start transaction", "delete from test.numbers", "start transaction", "insert into test.numbers values (3)"];
    // The 2 deleted rows are already committed, so only the inserted one is pending, not 3.
    expect((await sessions.run("tab", ...changes)).state).toMatchObject({ transaction: "open", pendingRows: 1 });
    if (!onMysql) {
        // MariaDB doesn't count these rows.
        expect((await sessions.run("tab", "delete from test.numbers returning number")).state.pendingRows).toBeUndefined();
    }

    // A stopped `sleep` still returns a row, which must not be kept.
    await sessions.handlers.run("tab", [{ text: "select sleep(60)" }]);
    const near = await sessions.open("near");
    // Compares the whole text, so this query doesn't count itself.
    const atWork = "select count(*) from information_schema.processlist where info = 'select sleep(60)'";
    await expect.poll(() => near.rows(atWork)).toEqual([["1"]]);
    await near.close();
    await sessions.handlers.end("tab", true);
    const [results = ""] = readdirSync(join(folder, "results"));
    await expect.poll(() => readdirSync(join(folder, "results", results)).filter((name) => /^\d/.test(name))).toEqual([]);
});

test.runIf(server)("a slow reader gets all results of a text with several statements", async () => {
    const session = await sessions.open("shop");
    let rows = 0;
    // The next block is requested only after this promise settles, and `stream` resolves only
    // after the last block was taken. The count is therefore complete: 26,000 + 9,000 = 35,000.
    await session.stream("select i from generate_series(1, 26000) i; select i from generate_series(1, 9000) i", async (block) => {
        rows += block.length;
        await wait(10);
    });
    expect(rows).toBe(35_000);
    await session.close();
});

test.runIf(server)("a COMMIT that the server turns into a rollback fails", async () => {
    const session = await sessions.open("shop");
    await session.query("begin");
    await expect(session.query("selec")).rejects.toThrow("syntax error");
    expect(session.transaction()).toBe("failed");
    // PostgreSQL answers COMMIT in a failed transaction with a rollback and no error, so without
    // this rejection a caller would believe that its changes were saved. The transaction is over
    // all the same.
    await expect(session.query("commit")).rejects.toThrow("Nothing was committed");
    expect(session.transaction()).toBe("none");
    await session.close();
});
