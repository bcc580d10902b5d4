/*
 * Checks the performance watch and its three providers, from the questions that they ask to the
 * news that a viewer receives. PostgreSQL and MariaDB or MySQL run as real servers, and their
 * tests are skipped if the server is missing; SQL Server is played by a script with fixed answers.
 * Most tests call `follow`, which merges all news into `seen`, and then poll until the expected
 * values appear. Whatever a test opens is registered in `ends` and undone after it, last things
 * first. The servers are shared by the tests here, so tables, roles and grants made by one test
 * can be seen by later ones.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, test } from "vitest";
import { dialects } from "../../grammars/dialects.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { startMariadb } from "../../tools/mariadb.ts";
import { startMysql } from "../../tools/mysql.ts";
import { nvarchar, say, startScriptedSqlServer, types } from "../../tools/scriptedSqlServer.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import { onWindows } from "../../tools/systems.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { PerformanceProvider } from "./performanceProvider.ts";
import { createPerformanceWatch } from "./performanceWatch.ts";
import { mssqlPerformance } from "./providers/mssqlPerformance.ts";
import { mysqlPerformance } from "./providers/mysqlPerformance.ts";
import { pgsqlPerformance } from "./providers/pgsqlPerformance.ts";
import { cutMark, type PerformanceNews } from "./requests.ts";
import { createSizeHistory } from "./sizeHistory.ts";

// A server of its own, since other tests also run expensive statements.
const postgresql = await databaseServer("postgresql", "performance");
const folder = mkdtempSync(join(tmpdir(), "pelquin-performance-"));
const mariadbFolder = mkdtempSync(join(tmpdir(), "pelquin-performance-mariadb-"));
// The server that all tests share doesn't record statements.
const mariadb = await (onMysql ? startMysql : startMariadb)(mariadbFolder, "--performance-schema=on", "--event-scheduler=on");

const host = { host: "127.0.0.1", tls: "off" } as const;
/**
 * A port is undefined if its server is missing, but then the tests that need it don't run. The
 * entry for SQL Server is added by its own test, once the port is known.
 */
const connections: Record<string, Partial<SavedConnection>> = {
    pgsql: { ...host, engine: "pgsql", port: postgresql?.port, user: "postgres" },
    // A separate database, since other tests use the shared ones.
    pgsqlOwn: { ...host, engine: "pgsql", port: postgresql?.port, user: "postgres", database: "performance" },
    pgsqlGuest: { ...host, engine: "pgsql", port: postgresql?.port, user: "performance guest", database: "performance", readOnly: true },
    mysql: { ...host, engine: "mysql", port: mariadb?.port, user: "root", database: "test" },
    mysqlGuest: { ...host, engine: "mysql", port: mariadb?.port, user: "guest", readOnly: true },
};
const sessions = openWatchedSessions(folder, connections);
const ends: (() => unknown)[] = [];
afterEach(async () => {
    // `splice(0)` empties the list, so that no step runs again after the next test. The reverse
    // order matters for `block`: its rollbacks are registered after its sessions were opened, and
    // so run before those sessions are closed.
    for (const end of ends.splice(0).toReversed()) {
        await end();
    }
});
afterAll(async () => {
    await sessions.end();
    if (mariadb) {
        // The listener is added before the signal is sent, so that the exit can't be missed. The
        // folders are only deleted after the exit, since the server uses its files until then.
        const exited = new Promise((resolve) => {
            mariadb.process.on("exit", resolve);
        });
        mariadb.process.kill();
        await exited;
    }
    rmSync(folder, { recursive: true });
    rmSync(mariadbFolder, { recursive: true });
});

// This runs before the first test, over a connection that names no database, because the
// `performance` database that the other entries name doesn't exist yet.
if (postgresql) {
    const admin = await sessions.open("pgsql");
    await admin.query("create database performance");
    await admin.close();
}

async function open(connection: string): Promise<BackendSession> {
    const session = await sessions.open(connection);
    ends.push(() => session.close());
    return session;
}

/** In milliseconds. Rates are only calculated from readings that are less than three beats apart. */
const beat = 1000;

/** Reads a server and collects everything that it reports. */
function follow(connection: string, provider: PerformanceProvider) {
    // This object is changed in place, so tests can keep it and poll its fields.
    const seen: PerformanceNews = {};
    const stopped = new AbortController();
    const stop = (): void => stopped.abort();
    const saved = { id: connection, name: connection, ...connections[connection] } as SavedConnection;
    // Every call creates a new watch with its own session, so nothing is remembered from an
    // earlier `follow`. The beat is shorter than the default of 5000 ms to keep the tests quick.
    const watch = createPerformanceWatch(saved, provider, () => sessions.open(connection), createSizeHistory(folder), beat);
    // News contains only what has changed. Points are appended to their series, while everything
    // else replaces the earlier value: if `running` has two points and the news brings one, three
    // are kept, but new `sizes` take the place of the old ones.
    const over = watch.follow(({ points = {}, ...news }) => {
        const lines = Object.entries(points).map(([series, line]) => [series, [...(seen.points?.[series as never] ?? []), ...line]]);
        Object.assign(seen, news, { points: { ...seen.points, ...Object.fromEntries(lines) } });
    }, stopped.signal);
    ends.push(stop);
    // A point is a pair of time and value, so this is the newest value of the series, or undefined
    // as long as it has no points.
    const latest = (series: keyof NonNullable<PerformanceNews["points"]>): number | undefined => seen.points?.[series]?.at(-1)?.[1];
    return { seen, latest, over, stop, watch };
}

/** One session locks a row and another one waits for it. Before that, a third one waits to change a table that is being read. */
async function block(connection: string): Promise<void> {
    const admin = await open(connection);
    await admin.query("create table held(id int primary key, n int)");
    await admin.query("insert into held values (1, 0)");
    await admin.query("create table altered(id int)");
    const [head, waiter, reader, changer] = [
        await open(connection),
        await open(connection),
        await open(connection),
        await open(connection),
    ];
    // The transaction stays open, so the row remains locked until the rollback in the cleanup.
    await head.query("begin");
    await head.query("update held set n = 1");
    // Awaiting this would block the test, as it can't finish before `head` rolls back. Its failure
    // doesn't matter here.
    void waiter.query("update held set n = 2").catch(() => {});
    // Even after the rows were returned, the open transaction keeps its lock on the table, and
    // `alter table` has to wait for that.
    await reader.query("begin");
    await reader.query("select * from altered");
    void changer.query("alter table altered add n int").catch(() => {});
    ends.push(async () => {
        // Both locks have to be released first. The blocked statements can then finish, and only
        // after that can the tables be dropped without waiting for them.
        await Promise.all([head.query("rollback"), reader.query("rollback")]);
        await Promise.all([waiter.query("select 1"), changer.query("select 1")]);
        await admin.query("drop table held");
        await admin.query("drop table altered");
    });
}

test.runIf(postgresql)("PostgreSQL is read while others wait for locks, and isn't queried when nobody is watching", async () => {
    await block("pgsqlOwn");
    const { seen, latest, stop, watch } = follow("pgsqlOwn", pgsqlPerformance);
    await expect.poll(() => latest("logBytes")).toBeTypeOf("number");
    // One wait is for the row in `held`, the other for the table `altered`.
    await expect.poll(() => latest("lockWaits")).toBeGreaterThanOrEqual(2);
    expect(latest("running")).toBeGreaterThanOrEqual(2);
    // `block` alone holds five sessions: the one that creates the tables and the four that lock or
    // wait.
    expect(latest("connections")).toBeGreaterThanOrEqual(5);
    await expect.poll(() => seen.sizes?.tables.map(({ name }) => name)).toEqual(expect.arrayContaining(["held", "altered"]));
    expect(seen.server).toMatchObject({ name: expect.stringContaining("PostgreSQL"), mostSessions: 100 });
    const admin = await open("pgsqlOwn");
    await admin.query("create table newest()");
    // Sizes are read less often than at every beat, so the new table might not appear in time
    // without this.
    watch.readAll();
    await expect.poll(() => seen.sizes?.tables.map(({ name }) => name)).toContain("newest");
    stop();
    // The latest start of a statement about the server's statistics in any other session of this
    // database. The asking session has to be excluded, since its own query contains the same
    // words.
    const lastAsked = async (): Promise<string> =>
        JSON.stringify(
            await admin.rows(
                "select max(query_start) from pg_stat_activity where datname = 'performance' and query like '%pg_stat_%' and pid <> pg_backend_pid()",
            ),
        );
    // An earlier question may still be on its way at first.
    await expect
        .poll(async () => {
            // Both looks must agree although three beats lie between them. If a late question
            // falls in between, the poll tries again.
            const before = await lastAsked();
            await new Promise((resolve) => setTimeout(resolve, 3 * beat));
            return (await lastAsked()) === before;
        })
        .toBe(true);
});

test.runIf(postgresql)("data that a login can't see is listed with the statement that grants access", async () => {
    const admin = await open("pgsqlOwn");
    await admin.query('create role "performance guest" login');
    // The role can log in but has no further rights. Three watches follow, each after one more
    // obstacle has been removed, since the questions depend on what the login may see when they
    // are created.
    const first = follow("pgsqlGuest", pgsqlPerformance);
    await expect.poll(() => first.seen.problems).toBeDefined();
    const mend = 'GRANT pg_monitor TO "performance guest";';
    expect(first.seen.problems).toMatchObject({ processor: { mend }, waits: { mend } });
    // The number of connections is visible without the grant, so one refused figure doesn't take
    // the others with it.
    expect(first.latest("connections")).toBeTypeOf("number");
    expect(first.latest("running")).toBeUndefined();
    await admin.query(mend);
    const second = follow("pgsqlGuest", pgsqlPerformance);
    await expect.poll(() => second.seen.problems).toMatchObject({ dearest: { mend: "CREATE EXTENSION pg_stat_statements;" } });
    // The grant has solved the other problems, and only the missing extension is left.
    expect(Object.keys(second.seen.problems!)).toEqual(["dearest"]);
    // The suggestion is run exactly as it would be shown, which proves that it works.
    await admin.query(second.seen.problems!.dearest!.mend!);
    // The pause makes this one of the most expensive statements. The server stores it with its
    // constants replaced, hence `$1` and `$2` in the expected text.
    await admin.query("select 'dear', pg_sleep(1)");
    const third = follow("pgsqlGuest", pgsqlPerformance);
    await expect
        .poll(() => third.seen.dearest?.everSince?.statements)
        .toContainEqual(expect.objectContaining({ text: "select $1, pg_sleep($2)", database: "performance", runs: 1, rows: 1 }));
    expect(third.seen.problems).toEqual({});
});

/** A server that gives the same row as its answer to everything. */
const rowAnswer = (names: string[], row: (string | null)[]) => async () => ({
    results: [{ columns: names.map((name) => ({ name, type: "", kind: "number" as const })), rows: [row] }],
    changed: 0,
    messages: [],
});

/** The statement that is suggested if the server loads these libraries (each with a comma), but not the required one. */
const fixFor = async (libraries: string | null): Promise<string | undefined> => {
    // The answer has no column names here, so its values are found by position; the libraries come
    // last.
    const row = ["180000", "0", "0", "100", "8192", "anna", "shop", "0", "1", null, libraries];
    const { problemOf } = await pgsqlPerformance.learn(rowAnswer([], row), "");
    // PostgreSQL reports 55000 when `pg_stat_statements` is queried without having been preloaded.
    return problemOf(Object.assign(new Error("not loaded"), { code: "55000" }), "dearest").mend;
};

test("PostgreSQL: libraries that the server already loads stay in the suggested setting", async () => {
    // The setting is replaced as a whole, so the suggestion has to repeat what is already loaded.
    // A lone comma means that nothing is. In the next case, `timescaledb, "auto_explain",` becomes
    // two separately quoted names, followed by the new one.
    expect(await fixFor(",")).toBe("ALTER SYSTEM SET shared_preload_libraries = 'pg_stat_statements';");
    expect(await fixFor('timescaledb, "auto_explain",')).toBe(
        "ALTER SYSTEM SET shared_preload_libraries = 'timescaledb', 'auto_explain', 'pg_stat_statements';",
    );
    // If the libraries are unknown, nothing is suggested, since the statement could remove some of
    // them.
    expect(await fixFor(null)).toBeUndefined();
});

test("PostgreSQL: a replica that has lost its primary doesn't count as up to date", async () => {
    const questionsOf = async (isReplica: string) =>
        (await pgsqlPerformance.learn(rowAnswer([], ["180000", "0", "0", "100", "8192", "anna", "shop", isReplica, "1"]), "")).questions;
    const [onPrimary, onReplica] = [await questionsOf("0"), await questionsOf("1")];
    // A primary is asked about its replicas instead, and here it misses one.
    await expect(onPrimary.replica!.ask(rowAnswer(["delay", "missed"], ["0", "1"]))).rejects.toThrow("receives no changes");
    const ask = (delay: string, alone: string) => onReplica.replica!.ask(rowAnswer(["delay", "alone"], [delay, alone]));
    expect(await ask("0", "0")).toMatchObject({ delay: 0 });
    // It may also get its changes from an archive.
    expect(await ask("12", "1")).toMatchObject({ delay: 12 });
    // Without a connection, a delay of 0 only means that everything received so far has been
    // applied. The primary may be far ahead, so this must be an error rather than a good value.
    await expect(ask("0", "1")).rejects.toThrow("isn't connected to its primary");
});

test.runIf(postgresql)("everyone watching is notified when the connection is lost", async () => {
    const { latest, over } = follow("pgsqlOwn", pgsqlPerformance);
    await expect.poll(() => latest("connections")).toBeTypeOf("number");
    const admin = await open("pgsqlOwn");
    // This ends the watch's session from outside, but spares the one that runs the statement.
    await admin.query("select pg_terminate_backend(pid) from pg_stat_activity where datname = 'performance' and pid <> pg_backend_pid()");
    // The watch passes the error to each watcher, which rejects its `follow`. The wording depends
    // on where the loss is noticed first, so several are accepted.
    await expect(over).rejects.toThrow(/terminat|connection|ended/i);
});

test.runIf(mariadb)("MariaDB is read while others wait for locks, with the figures that the login may see", async () => {
    await block("mysql");
    const root = follow("mysql", mysqlPerformance);
    // One session waits for a row, and one for a table.
    await expect.poll(() => root.latest("lockWaits")).toBe(2);
    await expect.poll(() => root.latest("running")).toBe(2);
    await expect.poll(() => root.latest("statements")).toBeGreaterThan(0);
    await expect
        .poll(() => root.seen.dearest?.everSince?.statements.map(({ text }) => text))
        .toContainEqual(expect.stringMatching(/^INSERT INTO `held`/));
    expect(root.seen.sizes?.tables).toContainEqual(expect.objectContaining({ database: "test", name: "held" }));
    expect(root.seen.problems).toEqual({});

    const admin = await open("mysql");
    await admin.query("create user guest@'%'");
    const guest = follow("mysqlGuest", mysqlPerformance);
    // The keys are sorted because the order in which problems are found doesn't matter.
    await expect.poll(() => Object.keys(guest.seen.problems ?? {}).toSorted()).toEqual(["dearest", "replica"]);
    expect(guest.latest("running")).toBeTypeOf("number");
    // Each problem must come with a statement that solves it; all of them are run before the guest
    // connects again.
    for (const { mend } of Object.values(guest.seen.problems!)) {
        await admin.query(mend!);
    }
    // The server only keeps the beginning of a long statement.
    await admin.query(`select sleep(1) from dual where ${Array.from({ length: 300 }, (_, at) => `1 = ${at}`).join(" or ")}`);
    const again = follow("mysqlGuest", mysqlPerformance);
    await expect.poll(() => again.seen.problems).toEqual({});
    const texts = again.seen.dearest!.everSince!.statements.map(({ text }) => text);
    // Exactly one text may carry the mark: the long one, which sleeps for a second because `1 = 1`
    // is among its conditions. Shorter statements must stay unmarked. Quotes and case may differ
    // between MariaDB and MySQL.
    expect(texts.filter((text) => text.endsWith(cutMark))).toEqual([expect.stringMatching(/^SELECT `?sleep`? /i)]);
});

/**
 * One complete result as SQL Server would send it. Every value is sent as text, even numbers, so
 * the provider has to convert them.
 */
const answer = (columns: string[], ...rows: (string | null)[][]): Buffer =>
    Buffer.concat([
        say.columns(...columns.map((name): [string, Buffer] => [name, types.nvarchar])),
        ...rows.map((row) => say.row(...row.map(nvarchar))),
        say.done({ rows: rows.length, last: true }),
    ]);

test("SQL Server's counters are converted to rates by its own clock, and its records show an hour of processor load", async () => {
    // The server's clock in seconds. It moves on by one with each batch, however much time really
    // passes, so rates are only right if they are calculated from it.
    let ticks = 1_000_000;
    const start = 1_798_800_000_000;
    const facts = (right: string): Buffer =>
        answer(
            Array.from({ length: 11 }, () => ""),
            ["3", "16", String(start), "86400", "1", "0", right, "1", "moni]tor", "dbo", "Shop"],
        );
    // Read anew for each answer, so the test can withdraw the right later while the server keeps
    // running.
    let right = "1";
    const { parse } = await dialects.tsql();
    const mistakes: string[] = [];
    const server = await startScriptedSqlServer((batch) => {
        // Every batch is also checked against the T-SQL grammar. Errors are collected here and
        // compared at the end, so that they fail the test itself.
        mistakes.push(...parse(batch).errors.map(({ message }) => `${message} ${batch}`));
        ticks += 1;
        // The first matching entry wins, so the order decides if a batch contains several of these
        // names. The answers are functions because the counters must use the current `ticks`.
        const found = (
            [
                ["HAS_PERMS_BY_NAME", () => facts(right)],
                ["dm_exec_text_query_plan", () => answer(["query_plan"], [batch.includes("= '0x1F'") ? "<ShowPlanXML/>" : "another"])],
                [
                    "dm_os_performance_counters",
                    () =>
                        answer(
                            ["clock", "batches", "log", "hit", "wanted"],
                            [String(ticks), String(ticks * 150), String(ticks * 4096), "95", "100"],
                        ),
                ],
                ["dm_exec_requests", () => answer(["connections", "running", "lockWaits", "diskWaits"], ["61", "4", "2", "1"])],
                [
                    "dm_io_virtual_file_stats",
                    () => answer(["clock", "bytesRead", "bytesWritten"], [String(ticks), String(ticks * 100), "7"]),
                ],
                ["RING_BUFFER", () => answer(["", ""], [String(start - 120_000), "12"], [String(start - 60_000), "34"])],
                ["dm_exec_sql_text", () => answer(["id", "text", ""], ["0x1F", "SELECT Name FROM dbo.Product", "Shop"])],
                ["dm_exec_query_stats", () => answer(["", "", "", ""], ["0x1F", "10", "250.5", "30"])],
                [
                    "sys.allocation_units",
                    () => answer(["", "", "", "", "", "", ""], ["", "dbo", "Order", "81920", "8192", "500", "1048576"]),
                ],
            ] as const
        ).find(([part]) => batch.includes(part));
        // Anything else, such as the `select 1` between two readings, succeeds without rows.
        return found ? found[1]() : say.done({ last: true });
    });
    ends.push(() => server.end());
    connections.mssql = { ...host, engine: "mssql", port: server.port, user: "monitor" };
    const { seen, latest } = follow("mssql", mssqlPerformance);
    await expect.poll(() => seen.points?.statements?.length).toBeGreaterThan(1);
    // If the clock advances by 4 between two readings, `batches` grows by 600, which makes 150 per
    // second for any step. `bytesWritten` stays at 7, so its rate is 0. The 95 isn't a rate but
    // the share of 95 hits in 100 wanted.
    expect([latest("statements"), latest("logBytes"), latest("found"), latest("bytesRead"), latest("bytesWritten")]).toEqual([
        150, 4096, 95, 100, 0,
    ]);
    expect([latest("connections"), latest("running"), latest("lockWaits"), latest("diskWaits")]).toEqual([61, 4, 2, 1]);
    // The server returns the same two records whenever it is asked, so they must not be added
    // twice.
    expect(seen.points!.processor).toEqual([
        [start - 120_000, 12],
        [start - 60_000, 34],
    ]);
    // The uptime of 86400 seconds is subtracted from the server's time to get `since`. The only
    // statement accounts for all of the time, so its share is 1.
    expect(seen.dearest?.everSince).toEqual({
        since: start - 86_400_000,
        statements: [{ id: "0x1F", text: "SELECT Name FROM dbo.Product", database: "Shop", runs: 10, ms: 250.5, rows: 30, share: 1 }],
    });
    expect(seen.sizes).toMatchObject({ database: "Shop", bytes: 1_048_576, tables: [{ schema: "dbo", name: "Order", bytes: 81_920 }] });

    const session = await open("mssql");
    // The server only returns this plan if the id appears as a quoted text in the batch; otherwise
    // the answer would be `another`.
    expect(await mssqlPerformance.keptPlan!((text) => session.query(text), "0x1F")).toBe("<ShowPlanXML/>");

    right = "0";
    const guest = follow("mssql", mssqlPerformance);
    // The closing bracket in `moni]tor` has to be doubled within the quoted name.
    await expect.poll(() => guest.seen.problems?.processor?.mend).toBe("USE master; GRANT VIEW SERVER PERFORMANCE STATE TO [moni]]tor];");
    // Without the right there isn't a single point, but the sizes can still be read.
    expect(guest.seen.points).toEqual({});
    expect(guest.seen.sizes?.tables).toHaveLength(1);
    // Checked last, so that the batches sent for the login without rights are included.
    expect(mistakes).toEqual([]);
});

test.runIf(mariadb)(
    "a server that hangs is reported as silent before the next reading; someone who leaves before the first reading doesn't start one",
    async ({ skip }) => {
        skip(onWindows, "Windows stops no process in its tracks");
        const { seen, stop, watch } = follow("mysql", mysqlPerformance);
        // The session must be open and read once before the server is stopped; otherwise
        // connecting would be what hangs.
        await expect.poll(() => seen.readAt).toBeDefined();
        // The stopped process keeps its connections open, so a query neither fails nor returns.
        // Only the timer in the watch can notice that.
        mariadb!.process.kill("SIGSTOP");
        const stopped = Date.now();
        try {
            // Silence counts from when the unanswered question was asked, which may be shortly
            // before the signal, hence the tolerance of a second.
            await expect.poll(() => seen.silentSince).toBeGreaterThan(stopped - 1000);
        } finally {
            // Needed even if the check fails, since a stopped process wouldn't exit at the end and
            // the cleanup would wait for it.
            mariadb!.process.kill("SIGCONT");
        }
        // 0 is sent as soon as an answer arrives, and means that the server is no longer silent.
        await expect.poll(() => seen.silentSince).toBe(0);
        stop();

        // If this started a reading, it would never end.
        await watch.follow(() => {}, AbortSignal.abort());
    },
);

const table = (name: string, bytes: number) => ({ schema: "dbo", name, bytes, indexBytes: 0, rows: 1 });

test("growth is measured from the oldest stored sizes, with one reading for each day", async () => {
    // A folder of its own keeps sizes stored by other tests out of the comparison.
    const own = mkdtempSync(join(folder, "sizes-"));
    const day = 86_400_000;
    const shop: SavedConnection = { id: "shop", name: "Shop", engine: "mssql", host: "test" };
    const read = (at: number, ...tables: ReturnType<typeof table>[]) =>
        // Created again each time, as after a restart.
        createSizeHistory(own).compare(shop, { at, bytes: tables.reduce((sum, { bytes }) => sum + bytes, 0), tables });
    // The first reading has nothing to be compared with, so the growth is missing rather than 0.
    expect(await read(day, table("order", 100))).not.toHaveProperty("grown");
    // This is still the same day as the first reading and must not replace it. Otherwise the last
    // comparison would start from 150 instead of 100.
    await read(1.5 * day, table("order", 150));
    await read(2.5 * day, table("order", 200));
    // The total is now 260 + 40 = 300, which is 200 more than the 100 of the first day. `order`
    // has grown by 260 - 100 = 160, while `basket` has no earlier size and therefore no growth.
    expect(await read(3 * day, table("order", 260), table("basket", 40))).toMatchObject({
        since: day,
        grown: 200,
        tables: [{ grown: 160 }, expect.not.objectContaining({ grown: expect.anything() })],
    });
    // The connection now leads to another server.
    shop.host = "live";
    // The id is still the same, but sizes from the previous host must not be used, or the growth
    // would compare two different servers.
    expect(await read(3 * day, table("order", 900))).not.toHaveProperty("grown");
});
