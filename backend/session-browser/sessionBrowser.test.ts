/*
 * Checks the session browser from its request handlers down to the server, both against real
 * databases and against a scripted SQL Server. `openBrowser` registers the handlers with a stub
 * that keeps them, so that a test calls them as plain functions and opens competing sessions
 * through the same `watched` object. The PostgreSQL and MySQL tests create real lock conflicts,
 * wait with `readUntil` until the list shows them, then end sessions and check what became of the
 * data. The SQL Server tests get canned answers from `openSqlServer`, which also records the
 * batches it was asked. What a test opens is closed through the shared `ends` once all tests have
 * run.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, describe, expect, test } from "vitest";
import type { Handlers } from "../../desktop/requests.ts";
import { databaseServer, onMysql, type DatabaseServer } from "../../tools/databaseServers.ts";
import { say, startScriptedSqlServer, textRows } from "../../tools/scriptedSqlServer.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { buildLocksQuery } from "./providers/mssqlLocksQuery.ts";
import { registerSessionBrowserIpcHandlers } from "./ipcHandlers.ts";
import type { SessionBrowserRequests } from "./requests.ts";
import type { ServerSession, SessionList } from "./sessionTypes.ts";

/**
 * Filled by `openBrowser` and `openSqlServer` while tests run and emptied by nobody: the endings
 * run one after another, in the order they were added, after the last test.
 */
const ends: (() => Promise<void>)[] = [];
afterAll(async () => {
    for (const end of ends) {
        await end();
    }
});

/** Locks a row. */
const add = (row: number): string => `update stock set n = n + 1 where id = ${row}`;

/**
 * What a test works with: `watched` opens the sessions that block each other, `requests` looks at
 * them and ends them.
 */
interface Browser {
    watched: WatchedSessions;
    /** The list's requests as plain functions. */
    requests: {
        /**
         * Keeps the parameters of each request but wraps its result in a promise, because the
         * request types are written as if they answered at once.
         */
        [Name in keyof SessionBrowserRequests]: (
            ...given: Parameters<SessionBrowserRequests[Name]>
        ) => Promise<ReturnType<SessionBrowserRequests[Name]>>;
    };
}

/**
 * Keeps a reference to `connections` instead of a copy. A test that replaces an entry later
 * therefore changes where the next request leads. Each call has its own temporary folder, which is
 * removed after the sessions that use it have ended.
 */
function openBrowser(connections: Record<string, Partial<Target["connection"]>>): Browser {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-sessions-"));
    const watched = openWatchedSessions(folder, connections);
    ends.push(async () => {
        await watched.end();
        rmSync(folder, { recursive: true });
    });
    // Set by the stub's `handle` during the registration below, which has to call it before
    // returning, since `handlers` is read right after it.
    let handlers: Handlers<SessionBrowserRequests> | undefined;
    registerSessionBrowserIpcHandlers(
        { handle: (_channels: unknown, given: unknown) => void (handlers = given as Handlers<SessionBrowserRequests>) },
        {
            open: watched.open,
            // The entry is spread last, so that it overrides the defaults: a test names its
            // engine, port and user, and gets `pgsql` without TLS where it says nothing. The
            // lookup happens at each call, which the test of a moved connection relies on.
            targetOf: async (id) => ({ connection: { id, engine: "pgsql", name: id, tls: "off", ...connections[id] }, secrets: {} }),
        },
    );
    // The cast bridges the handler types and the promise-returning functions of `Browser`, which
    // the compiler can't match by itself.
    return { watched, requests: handlers as never };
}

/** Reads the list until it fits. */
async function readUntil({ requests }: Browser, fits: (list: SessionList) => boolean): Promise<SessionList> {
    // Assigned inside the callback, so that the caller gets the very list that passed the check.
    // Reading once more after the poll could return a different state.
    let list: SessionList | undefined;
    await expect
        .poll(
            async () => {
                list = await requests.read({ connection: "root" }, false);
                return fits(list);
            },
            // MySQL and MariaDB only refresh their data about transactions when nobody has read it for 100 ms.
            { interval: 200 },
        )
        .toBe(true);
    // Can't be undefined here: the poll only succeeds after `fits` has been given a list. If none
    // ever fits, the expectation fails and this line isn't reached.
    return list!;
}

/**
 * Awaited at the top level because `test.runIf` needs to know whether there is a server while the
 * tests are still being collected.
 */
const servers = {
    pgsql: await databaseServer("postgresql"),
    mysql: await databaseServer("mariadb"),
};

/**
 * What differs between the engines, so that the same tests can run on both: how to log in, how a
 * session asks for its own number, and how the list names the locked row and the lock on it.
 */
const engines = {
    pgsql: {
        root: { user: "postgres", database: "postgres" },
        number: "select pg_backend_pid()",
        makeLogin: (name: string) => `create role ${name} login`,
        weakDatabase: "postgres",
        object: "row (0,1) of stock",
        headLock: { object: "stock", held: "changes rows (RowExclusiveLock)", isWaiting: false },
    },
    mysql: {
        root: { user: "root", database: "test" },
        number: "select connection_id()",
        makeLogin: (name: string) => `create user ${name}@localhost`,
        weakDatabase: "information_schema",
        object: "row of test.stock",
        headLock: { object: "test.stock", held: `1 row, exclusive (${onMysql ? "X,REC_NOT_GAP" : "X"})`, isWaiting: false },
    },
};

describe.each(["pgsql", "mysql"] as const)("%s", (engine) => {
    // The cast admits that a server may not be there. The body of `describe` runs even then, hence
    // the optional port below; the tests themselves are skipped.
    const server = servers[engine] as DatabaseServer | undefined;
    const { root, number, makeLogin, weakDatabase, object, headLock } = engines[engine];
    const place = { engine, host: "127.0.0.1", port: server?.port };

    // Builds a chain of three: `head` holds row 1 and does nothing, `middle` holds row 2 and wants
    // row 1, `last` wants row 2. The order in which they are ended matters, since the numbers left
    // in the table show whose changes survived.
    test.runIf(server)("the sleeping head of a chain is shown and can be ended, which lets the next session continue", async () => {
        const began = Date.now();
        const browser = openBrowser({ root: { ...place, ...root } });
        const { watched, requests } = browser;
        // Returns a session with its number as text, the form in which the list has it, so that
        // tests can compare the two directly.
        const open = async (): Promise<[BackendSession, string]> => {
            const session = await watched.open("root");
            const [[id] = []] = await session.rows(number);
            return [session, String(id)];
        };
        const [setUp] = await open();
        // A fresh table puts the row with id 1 first, at page 0, tuple 1. The name expected from
        // PostgreSQL, `row (0,1) of stock`, depends on that.
        await setUp.query("drop table if exists stock");
        await setUp.query("create table stock(id int primary key, n int)");
        await setUp.query("insert into stock values (1, 0), (2, 0), (3, 0)");
        const [[head, headId], [middle, middleId], [last, lastId]] = [await open(), await open(), await open()];
        for (const [session, row] of [
            [head, 1],
            [middle, 2],
        ] as const) {
            // The transactions stay open on purpose. A row lock lasts until its transaction ends,
            // so `head` goes on blocking others although it is idle, which is the case that the
            // list has to show as `sleeps`.
            await session.query("begin");
            await session.query(add(row));
        }
        // Not awaited, because it can't finish before `head` lets go of row 1. Awaiting it here
        // would hang the test.
        const second = middle.query(add(1));
        // If the test fails, its sessions end before this statement has an answer.
        second.catch(() => {});
        // This statement is going to be cancelled. The handler turns the rejection into a value
        // that can be checked later, and keeps it from being reported as unhandled in the
        // meantime.
        const third = last.query(add(2)).catch((error: Error) => error);

        // The two statements were sent without waiting, so the first list may be too early to show
        // them blocked. Waiting for both makes the checks below independent of timing.
        const { sessions, waits, lacks, at } = await readUntil(browser, (list) =>
            [middleId, lastId].every((id) => list.waits.some(({ waiting }) => waiting === id)),
        );
        const found = (id: string): ServerSession => sessions.find((session) => session.id === id)!;
        expect(lacks).toBeUndefined();
        // Allows a second of difference on either side, as the time comes from the server and
        // `began` from this process. It mainly catches a wrong unit, such as seconds in place of
        // milliseconds.
        expect(at).toBeGreaterThan(began - 1000);
        expect(at).toBeLessThan(Date.now() + 1000);
        expect(found(headId)).toMatchObject({ does: "sleeps", transactionSeconds: expect.any(Number), user: root.user });
        expect(found(middleId)).toMatchObject({ does: "waits", statement: add(1) });
        expect(waits).toEqual(
            expect.arrayContaining([
                { waiting: middleId, blocking: headId, object, seconds: expect.any(Number) },
                { waiting: lastId, blocking: middleId, object: expect.stringContaining("stock"), seconds: expect.any(Number) },
            ]),
        );
        // The one session with `stays` is the one that reads the list.
        expect(sessions.filter(({ stays }) => stays)).toHaveLength(1);
        expect(sessions.filter(({ isOurs }) => isOurs).map(({ id }) => id)).toEqual(expect.arrayContaining([headId, middleId, lastId]));
        expect((await requests.details({ connection: "root" }, found(headId))).locks).toContainEqual(headLock);
        expect(await requests.details({ connection: "root" }, found(lastId))).toMatchObject({ statement: add(2) });

        // Hundreds of sessions that want the same row wait for its holder, not for each other.
        const late = [await open(), await open()];
        // Both want row 1, for which `middle` is already queuing. They too are caught at once, as
        // they end by being cancelled.
        const refused = late.map(([session]) => session.query(add(1)).catch((error: Error) => error));
        const crowd = await readUntil(browser, (list) => late.every(([, id]) => list.waits.some(({ waiting }) => waiting === id)));
        for (const [, id] of late) {
            // Counts pairs per waiting session. With two latecomers and `middle` queuing for the
            // same row, a list of everyone ahead in the queue would give at least one of them
            // several pairs.
            expect(crowd.waits.filter(({ waiting }) => waiting === id)).toHaveLength(1);
            const seen = crowd.sessions.find((session) => session.id === id)!;
            expect(await requests.end({ connection: "root" }, seen, "statement")).toEqual({ is: "ended" });
        }
        expect(await Promise.all(refused)).toEqual([expect.any(Error), expect.any(Error)]);

        // The list is out of date: the session has moved on to another statement, or the server has restarted.
        const [later, restarted] = [
            { ...found(lastId), statement: add(3) },
            { ...found(headId), started: "1" },
        ];
        // For PostgreSQL, the statement in the list has to equal the running one: `last` runs
        // `add(2)`, the list says `add(3)`, so no row matches and nothing is cancelled. The next
        // line does the same with the start time, which is compared for whole sessions too.
        expect(await requests.end({ connection: "root" }, later, "statement")).toEqual({ is: "gone" });
        expect(await requests.end({ connection: "root" }, restarted, "session")).toEqual({ is: "gone" });
        // Shows that the two refused attempts really left the chain as it was, and didn't merely
        // report `gone`.
        const still = await requests.read({ connection: "root" }, false);
        expect(still.waits.map(({ waiting }) => waiting)).toEqual(expect.arrayContaining([middleId, lastId]));
        // Cancelled before `head` is ended, so that `last` never changes row 2. Otherwise it would
        // continue once `middle` commits, and the row would end at 2 instead of 1.
        expect(await requests.end({ connection: "root" }, found(lastId), "statement")).toEqual({ is: "ended" });
        expect(await third).toBeInstanceOf(Error);
        // Ending the session rolls back its open transaction, which frees row 1. `second` can then
        // finish, and awaiting it proves that the chain has moved on.
        expect(await requests.end({ connection: "root" }, found(headId), "session")).toEqual({ is: "ended" });
        await second;
        // Still 0: the change of `head` was rolled back and that of `middle` isn't committed yet.
        // After the commit, rows 1 and 2 have one change each, both from `middle`, and row 3 has
        // none.
        expect(await setUp.rows("select n from stock where id = 1")).toEqual([["0"]]);
        await middle.query("commit");
        expect(await setUp.rows("select n from stock order by id")).toEqual([["1"], ["1"], ["0"]]);
        // A session may remain in the list for a moment after it was told to end, so wait until it
        // has left before expecting `gone`.
        await readUntil(browser, (list) => list.sessions.every(({ id }) => id !== headId));
        expect(await requests.end({ connection: "root" }, found(headId), "session")).toEqual({ is: "gone" });
    });

    test.runIf(server)("a login without the rights is shown the statements that grant them, and they work", async () => {
        const { watched, requests } = openBrowser({
            root: { ...place, ...root },
            weak: { ...place, user: "browsing", database: weakDatabase },
            other: { ...place, user: "browsed", database: weakDatabase },
        });
        const admin = await watched.open("root");
        // Runs the suggested text as the user would, one statement per line. If nothing was
        // suggested, `split` throws on undefined and the test fails, so a right that should have
        // been asked for can't go unnoticed.
        const grant = async (statements: string | undefined): Promise<void> => {
            for (const statement of statements!.split("\n")) {
                await admin.query(statement);
            }
        };
        for (const name of ["browsing", "browsed"]) {
            await admin.query(makeLogin(name));
        }
        // Stays open through the test as the session that `browsing` first can't see, then sees,
        // and finally ends.
        const other = await watched.open("other");
        const [[otherId] = []] = await other.rows(number);
        const before = await requests.read({ connection: "weak" }, false);
        // PostgreSQL shows that the sessions exist, but not what they are doing.
        expect(before.sessions.find(({ id }) => id === otherId)?.does).toBe(engine === "pgsql" ? "hidden" : undefined);
        await grant(before.lacks?.grant);
        const { lacks, sessions } = await requests.read({ connection: "weak" }, true);
        expect(lacks).toBeUndefined();

        const victim = sessions.find(({ id }) => id === otherId)!;
        expect(victim).toMatchObject({ user: "browsed", does: "sleeps" });
        // Seeing sessions and ending them are separate rights. The first grant gave only the
        // former, so this attempt has to be refused with a second suggestion.
        const refused = await requests.end({ connection: "weak" }, victim, "session");
        expect(refused).toMatchObject({ is: "refused", text: expect.any(String) });
        await grant("grant" in refused ? refused.grant : undefined);
        await requests.read({ connection: "weak" }, true);
        expect(await requests.end({ connection: "weak" }, victim, "session")).toEqual({ is: "ended" });
    });
});

/**
 * A function, because `servers[engine]!` may only be evaluated where the server is known to exist,
 * which is inside tests guarded by `runIf`.
 */
const placeOf = (engine: "pgsql" | "mysql") => ({ engine, host: "127.0.0.1", port: servers[engine]!.port, ...engines[engine].root });

test.runIf(servers.pgsql && servers.mysql)(
    "a connection that has been edited to lead to another server shows that server's sessions",
    async () => {
        const connections: Record<string, Partial<Target["connection"]>> = { moved: placeOf("pgsql") };
        const { requests } = openBrowser(connections);
        // Tells the servers apart by the user of the reading session: `postgres` on one, `root` on
        // the other.
        const readers = async (): Promise<string[]> =>
            (await requests.read({ connection: "moved" }, false)).sessions.filter(({ stays }) => stays).map(({ user }) => user);
        expect(await readers()).toEqual(["postgres"]);
        // Replaces the entry under the same id, as editing a saved connection would. A session
        // kept from the first read must not answer the second.
        connections["moved"] = placeOf("mysql");
        expect(await readers()).toEqual(["root"]);
    },
);

// Leaves two prepared transactions, each with a lock on its own row, and lets a session wait for
// the second. The first blocks nobody and must not appear.
test.runIf(servers.pgsql)("of several prepared transactions, only the one that blocks others is listed", async () => {
    const place = { engine: "pgsql", host: "127.0.0.1", port: servers.pgsql!.port, ...engines.pgsql.root } as const;
    const browser = openBrowser({ root: place });
    const [prepares, waits] = [await browser.watched.open("root"), await browser.watched.open("root")];
    await prepares.query(
        "drop table if exists halves; create table halves(id int primary key, n int); insert into halves values (1, 0), (2, 0)",
    );
    // One session can do this twice, since `PREPARE TRANSACTION` detaches the transaction from it
    // and leaves it free to begin another.
    for (const id of [1, 2]) {
        await prepares.query("begin");
        await prepares.query(`update halves set n = 1 where id = ${id}`);
        await prepares.query(`prepare transaction 'half ${id}'`);
    }
    const waiting = waits.query("update halves set n = 2 where id = 2");
    // PostgreSQL gives 0 as the blocking process when a prepared transaction has the lock, and the
    // list uses the same number as the id of its entry.
    const { sessions } = await readUntil(browser, (list) => list.waits.some(({ blocking }) => blocking === "0"));
    expect(sessions.find(({ id }) => id === "0")).toMatchObject({ does: "sleeps", statement: "ROLLBACK PREPARED 'half 2';" });
    await prepares.query("rollback prepared 'half 2'");
    await waiting;
    // A prepared transaction outlives the session that made it, so closing the connections
    // wouldn't release its locks.
    await prepares.query("rollback prepared 'half 1'");
});

/**
 * Answers depend on what a statement asks for. `may` is whether the login can see other users' sessions, `hidden` a view that it may not
 * read.
 */
async function openSqlServer(may: string, hidden = "no view"): Promise<Browser & { asked: string[] }> {
    const asked: string[] = [];
    // Searched from the top, and the first part that the batch contains decides, so the order
    // matters. `hidden` comes first to win over the regular answer: with `dm_os_waiting_tasks`, a
    // batch that reads this view fails with error 300 even if a later entry matches it too.
    const answers: [string, () => Buffer][] = [
        [hidden, () => Buffer.concat([say.message(300, 14, "The right was denied."), say.done({ last: true, failed: true })])],
        ["HAS_PERMS_BY_NAME", () => textRows(["a", "b", "c", "d", "e", "f"], ["1798800000000", "CORP\\anna", "3", may, may, "1"])],
        [
            "KILL 58",
            () =>
                Buffer.concat([
                    say.message(6102, 14, "User does not have permission to use the KILL statement."),
                    say.done({ last: true, failed: true }),
                ]),
        ],
        ["SELECT TOP (1) w.session_id", () => textRows([""], ["61"])],
        ["KILL 71", () => textRows([""], ["1"])],
        ["KILL 59", () => textRows([""], ["0"])],
        ["dm_exec_text_query_plan", () => textRows([""], ["<ShowPlanXML/>"])],
        [
            "MAX(w.wait_duration_ms)",
            () =>
                textRows(
                    ["a", "b", "c", "d"],
                    ["61", "58", "48210", "keylock hobtid=7 dbid=5"],
                    ["64", "-2", "2000", "objectlock lockPartition=0"],
                    ["70", "35", "90000", "objectlock lockPartition=0"],
                ),
        ],
        ["request_owner_guid", () => textRows([""], ["4b1f"])],
        ["SELECT DISTINCT DB_NAME", () => textRows([""], ["Shop"], ["Closed"])],
        [
            "[Closed]",
            () => Buffer.concat([say.message(916, 14, "Not able to access the database."), say.done({ last: true, failed: true })]),
        ],
        ["dm_tran_locks", () => textRows(["a", "b", "c", "d", "e", "f", "g"], ["61", "KEY", "X", "1", "dbo", "Stock", "2"])],
        ["WHERE s.session_id = 58", () => textRows([""], ["UPDATE dbo.Stock SET Reserved = 0"])],
        [
            "dm_exec_sessions",
            () =>
                textRows(
                    [
                        "id",
                        "started",
                        "user",
                        "program",
                        "host",
                        "database",
                        "seconds",
                        "isRunning",
                        "wait",
                        "isReader",
                        "isOfServer",
                        "transaction",
                        "text",
                    ],
                    ["57", "2027-01-01T08:00:00", "anna", "Pelquin", "PC7", "master", "0", "1", null, "1", "0", null, "SELECT"],
                    [
                        "58",
                        "2027-01-01T08:00:00",
                        "shop_app",
                        "Orders",
                        "WS12",
                        "Shop",
                        "60",
                        "0",
                        null,
                        "0",
                        "0",
                        "61",
                        "UPDATE dbo.Stock",
                    ],
                    [
                        "61",
                        "2027-01-01T08:00:00",
                        "shop_app",
                        "Orders",
                        "WS13",
                        "Shop",
                        "48",
                        "1",
                        "LCK_M_X",
                        "0",
                        "0",
                        "48",
                        "UPDATE dbo.Stock",
                    ],
                    [
                        "64",
                        "2027-01-01T08:00:00",
                        "shop_app",
                        "Orders",
                        "WS13",
                        "Shop",
                        "2",
                        "1",
                        "LCK_M_X",
                        "0",
                        "0",
                        null,
                        "UPDATE dbo.Stock",
                    ],
                    ["70", "2027-01-01T08:00:00", "report", "", "BI", "Shop", "9", "1", "PAGEIOLATCH_SH", "0", "0", null, "SELECT 1"],
                    [
                        "71",
                        "2027-01-01T08:00:00",
                        "import",
                        "",
                        "BI",
                        "Shop",
                        "9",
                        "1",
                        "its rollback, 40 % done",
                        "0",
                        "0",
                        "900",
                        "UPDATE x",
                    ],
                    ["35", "2027-01-01T07:00:00", "sa", "GHOST CLEANUP", null, "Shop", "9", "1", null, "0", "1", null, null],
                ),
        ],
    ];
    const server = await startScriptedSqlServer((batch) => {
        // Recorded before it is answered, so that batches that fail are in the list as well.
        asked.push(batch);
        if (batch === "USE master") {
            return say.done({ last: true });
        }
        // A batch that no entry foresees throws with its own text as the message, which shows what
        // to add to the answers.
        return (answers.find(([part]) => batch.includes(part)) ?? expect.fail(batch))[1]();
    });
    ends.push(async () => server.end());
    return { ...openBrowser({ s: { engine: "mssql", host: "127.0.0.1", port: server.port, user: "anna" } }), asked };
}
const sqlServer = { connection: "s" };
/**
 * Matches the id and start of session 58 in the scripted list.
 */
const head = { id: "58", started: "2027-01-01T08:00:00" };

test("SQL Server: the sleeping head and holders without a session are listed; locked rows in an inaccessible database have no names", async () => {
    const { requests, asked } = await openSqlServer("1");
    const { sessions, waits, at, lacks } = await requests.read(sqlServer, false);
    expect([at, lacks]).toEqual([1_798_800_000_000, undefined]);
    expect(asked.indexOf("USE master"), "the list must not keep its own database in use").toBe(0);
    // The scripted durations are in milliseconds and the list has seconds: 48210 becomes 48.21.
    expect(waits).toEqual([
        { waiting: "61", blocking: "58", object: "row of dbo.Stock", seconds: 48.21 },
        { waiting: "64", blocking: "-2", object: "objectlock", seconds: 2 },
        { waiting: "70", blocking: "35", object: "objectlock", seconds: 90 },
    ]);
    // Compares length and order as well: the seven scripted sessions, then an entry for -2, which
    // appears only as a holder among the waits. Its `KILL` contains the `4b1f` that was scripted
    // for `request_owner_guid`.
    expect(sessions).toMatchObject([
        { id: "57", does: "runs", stays: "It reads this list." },
        { ...head, does: "sleeps", transactionSeconds: 61, statement: "UPDATE dbo.Stock" },
        { id: "61", does: "waits" },
        { id: "64", does: "waits" },
        { id: "70", does: "waits" },
        { id: "71", does: "runs", waitsFor: "its rollback, 40 % done" },
        // The head of a chain can be one of the server's own sessions.
        { id: "35", does: "runs", program: "GHOST CLEANUP", stays: expect.any(String) },
        { id: "-2", program: "distributed transaction without a session", statement: "KILL '4b1f';", stays: expect.any(String) },
    ]);
    // `Closed` answers with error 916, yet the locks found in `Shop` are still returned, and the
    // note names the database that was left out.
    expect(await requests.details(sqlServer, head)).toEqual({
        statement: "UPDATE dbo.Stock SET Reserved = 0",
        locks: [{ object: "dbo.Stock", held: "2 rows, exclusive (X)", isWaiting: true }],
        locksNote: "It also has locks in Closed, which this login can't access.",
    });
    expect(await requests.plan(sqlServer, head)).toBe("<ShowPlanXML/>");
    expect(await requests.end(sqlServer, head, "session")).toMatchObject({
        is: "refused",
        grant: "USE master;\nGRANT ALTER ANY CONNECTION TO [CORP\\anna];",
    });
    // The session takes as long to roll back its changes as it took to make them.
    expect(await requests.end(sqlServer, { ...head, id: "71" }, "session")).toEqual({ is: "ending" });
    // The number now belongs to another session.
    expect(await requests.end(sqlServer, { id: "59", started: "then" }, "session")).toEqual({ is: "gone" });

    // The scripted server accepts any text that contains the right part, so the syntax is checked
    // separately here, after the calls above have filled `asked`. The extra query has a quote and
    // brackets in its name to test the quoting.
    for (const text of [...asked, buildLocksQuery("It's [one]", "waiting").text]) {
        expect(await errorsIn("mssql", text), text).toEqual([]);
    }
});

test("SQL Server: a login that can only see its own sessions is told which right it needs", async () => {
    const { requests, asked } = await openSqlServer("0");
    const { lacks } = await requests.read(sqlServer, false);
    expect(lacks).toEqual({
        text: "The login CORP\\anna can only see its own sessions.",
        hidesWaits: true,
        grant: "USE master;\nGRANT VIEW SERVER STATE TO [CORP\\anna];",
    });
    expect(asked.some((text) => text.includes("dm_exec_sql_text"))).toBe(false);

    // Small databases in Azure list the sessions, but refuse everything else.
    const small = await openSqlServer("1", "dm_os_waiting_tasks");
    // Seven sessions instead of eight: with the waits refused, nothing refers to -2, so its entry
    // isn't added.
    const list = await small.requests.read(sqlServer, false);
    expect([list.sessions.length, list.waits]).toEqual([7, []]);
    expect(list.lacks).toMatchObject({
        hidesWaits: true,
        grant: expect.stringContaining("##MS_ServerStateReader## ADD MEMBER [CORP\\anna]"),
    });
});

test("SQL Server: without the right to see connections in newer versions, everything else is listed", async () => {
    const { requests } = await openSqlServer("1", "dm_exec_connections");
    const { sessions, waits, lacks } = await requests.read(sqlServer, false);
    // The same eight sessions and three waits as with full rights, so the refused view costs none
    // of them.
    expect([sessions.length, waits.length]).toEqual([8, 3]);
    expect(lacks).toMatchObject({ hidesWaits: false, grant: "USE master;\nGRANT VIEW SERVER SECURITY STATE TO [CORP\\anna];" });
    expect((await requests.details(sqlServer, head)).locks).toHaveLength(1);
});
