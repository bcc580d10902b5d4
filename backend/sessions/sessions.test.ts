/*
 * Runs real session processes on a small SQLite file and checks what a tab gets to see: the
 * entries of a run, the state of its session, the stored rows and the files on disk. Before a
 * test, a new temporary folder gets a database with two products, and `watched` is opened on that
 * folder. `run` gives back the entries of a finished script, while `handlers.run` returns with the
 * script still going, so a test can wait with `until`, cancel, end or kill in between. Afterwards
 * the sessions end first, and then the folder is checked for leftover results and removed.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterEach, beforeEach, expect, test } from "vitest";
import { isRunning } from "../../desktop/processes.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import { leftIn, onWindows, remove } from "../../tools/systems.ts";
import type { Entry } from "./requests.ts";

/**
 * Both variables are set anew before a test, so they must be read inside a test's body. At the top
 * level of the module they would still be undefined.
 */
let folder: string;
let watched: WatchedSessions;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-sessions-"));
    // The second product has no name, so results can show that NULL stays apart from a text. The
    // connection is closed before the sessions open the file, so it can't hold a lock on it.
    const database = new DatabaseSync(join(folder, "shop.db"));
    database.exec("create table product(id integer primary key, name text); insert into product values(1, 'Cup'), (2, null)");
    database.close();
    const file = join(folder, "shop.db");
    // `shop` and `shopToRead` are the same file, so a read-only session can be tried on the same
    // two rows. Nothing creates the file of `typo`.
    watched = openWatchedSessions(folder, {
        shop: { file },
        shopToRead: { file, readOnly: true },
        typo: { file: join(folder, "typo.db") },
    });
});
afterEach(async () => {
    // Sessions write their results into this folder, so they must have ended before it is checked
    // and removed. The check applies to the tests in this file alike: a test that leaves a result
    // behind fails here, even if its own expectations were met.
    await watched.end();
    expect(leftIn(join(folder, "results"))).toEqual([]);
    remove(folder);
});

test("a script's results, counts and messages are in order, and its session stays open", async () => {
    const { handlers, run, rows } = watched;
    await handlers.connect("tab", "shop");
    const { state, entries } = await run(
        "tab",
        "create temp table basket(product)",
        "insert into basket values(1), (2)",
        "select name, count(*) from basket join product on id = product group by 1",
        "selec",
    );
    // `done` stands for a statement that succeeded and told nothing else. A place counts from 0
    // and excludes its end, so 0 to 5 covers the five letters of `selec`.
    expect(entries).toMatchObject([
        { statement: 0, kind: "done" },
        { statement: 1, kind: "changed", rows: 2 },
        { statement: 2, kind: "result", rows: 2, state: "complete" },
        { statement: 3, kind: "message", severity: "error", text: 'near "selec": syntax error', place: { from: 0, to: 5 } },
    ]);
    // Cells arrive as text, also counts, but NULL stays null. It comes first because SQLite sorts
    // NULL before other values when it groups.
    expect(rows(entries[2])).toEqual([
        [null, "1"],
        ["Cup", "1"],
    ]);
    expect(state).toMatchObject({ phase: "idle", transaction: "none", run: { statement: 3, failed: true } });
    // A temporary table lives only as long as its connection. Finding both rows again proves that
    // the error ended the script but not the session.
    expect((await run("tab", "select * from basket")).entries).toMatchObject([{ kind: "result", rows: 2 }]);
});

test("SQLite: the first value decides how a column is sorted, even if it comes after NULL and empty texts", async () => {
    const { handlers, run, rows } = watched;
    await handlers.connect("tab", "shop");
    // NULL and the empty text leave the kind of the column open, and the integer 10 settles it.
    // That 9.5 still comes after 10 shows that the rows keep the order of the query.
    const [entry] = (await run("tab", "select null as x union all select '' union all select 10 union all select 9.5")).entries;
    expect(entry).toMatchObject({ columns: [{ kind: "number" }] });
    expect(rows(entry)).toEqual([[null], [""], ["10"], ["9.5"]]);
});

test("a changed structure is reported once other sessions can see it", async () => {
    const { handlers, run, restructured } = watched;
    await handlers.connect("tab", "shop");
    // The table is created inside a transaction, so other sessions can't see it before the commit,
    // and nothing may be reported yet. The comment in front of CREATE must not keep the statement
    // from being recognized.
    await run("tab", "select 1", "begin", "-- new\ncreate table basket(product)");
    expect(restructured).toEqual([]);
    await run("tab", "commit");
    expect(restructured).toEqual(["shop"]);
    // The DROP runs outside a transaction and is visible at once, which adds the second report.
    // The DELETE changes rows but no structure, so there is no third.
    await run("tab", "drop table basket", "begin", "delete from product");
    expect(restructured).toEqual(["shop", "shop"]);
});

test("a script that recreates a table doesn't delete the rows that refer to it", async () => {
    const { handlers, run, rows } = watched;
    await handlers.connect("tab", "shop");
    const { entries } = await run(
        "tab",
        "create table line(product integer references product on delete cascade)",
        "insert into line values (1)",
        "create table fresh as select * from product",
        "drop table product",
        "alter table fresh rename to product",
        "select count(*) from line",
    );
    // With foreign keys enforced, SQLite deletes the rows of a table before it drops it, and the
    // cascade would empty `line`. A count of 1 shows that this didn't happen.
    expect(rows(entries.at(-1))).toEqual([["1"]]);
});

test("the write-ahead log is merged into the database when the session ends", async () => {
    const { handlers, run } = watched;
    await handlers.connect("tab", "shop");
    await run("tab", "pragma journal_mode = wal", "insert into product values (3, 'Jug')", "select * from product");
    // Without this check, the test would also pass if the journal mode had never changed. The log
    // exists as long as the connection is open. When the last connection closes, SQLite merges the
    // log and deletes it, along with its shared-memory file, so the listing below must be exact.
    expect(existsSync(join(folder, "shop.db-wal"))).toBe(true);
    await handlers.end("tab", true);
    expect(readdirSync(folder).toSorted()).toEqual(["results", "shop.db"]);
});

test("a run continues after a failure where allowed, and messages appear between the results", async () => {
    const { handlers, run } = watched;
    await handlers.connect("tab", "shop");
    const { state, entries } = await run(
        "tab",
        { text: "selec", goesOn: true, times: 2 },
        { text: "", message: { severity: "info", text: "Now the products" } },
        "select * from product",
        { text: "", message: { severity: "error", text: "Not here" } },
        "select 2",
    );
    // The first statement runs twice and may fail, so its error appears twice. A message with the
    // severity "error" counts as a failure, and as this one has no `goesOn`, `select 2` is never
    // begun.
    expect(entries.map((entry) => (entry.kind === "message" ? entry.text : entry.kind))).toEqual([
        'near "selec": syntax error',
        'near "selec": syntax error',
        "Now the products",
        "result",
        "Not here",
    ]);
    // The index of the last statement begun: 3 is the message "Not here", out of the indexes 0 to
    // 4.
    expect(state.run).toMatchObject({ failed: true, statement: 3 });
});

/** Returns no row while it runs, so nothing can cancel it in between. */
const busy = "with recursive n(i) as (select 1 union all select i + 1 from n) select count(*) from n";
/**
 * Its rows count up from 1, so row n holds the number n. That lets a test tell from a single cell
 * whether the right row was stored.
 */
const endless = "with recursive n(i) as (select 1 union all select i + 1 from n) select i from n";

/**
 * Gives 0 until the first result has begun, so that `until` can already call it when the run has
 * no entries.
 */
const rowsOf = ({ entries }: { entries: Entry[] }): number => (entries[0]?.kind === "result" ? entries[0].rows : 0);

test("a reloaded window finds the query running and its rows growing; a cancel keeps rows and session", async () => {
    const { handlers, until, copy, watchAnew } = watched;
    await handlers.connect("tab", "shop");
    await watched.run("tab", "create temp table basket(product)");
    await handlers.run("tab", [{ text: endless }, { text: "select 2" }]);
    await until("tab", (seen) => rowsOf(seen) > 1000);
    await expect(handlers.run("tab", [{ text: "select 1" }])).rejects.toThrow("running a script already");
    // Stands for the reloaded window. No new run is started after this, so the rows that the next
    // lines wait for must come from the query that is already running.
    watchAnew();
    const before = rowsOf(await until("tab", (seen) => rowsOf(seen) > 1000));
    await until("tab", (seen) => rowsOf(seen) > before + 1000);
    expect(await handlers.cancel("tab")).toBe(true);
    const { state, entries } = await until("tab", ({ state }) => state.phase === "idle");
    expect(state.run!.failed).toBe(true);
    // An array must match in its length, too, so this also proves that `select 2` left no entry.
    expect(entries).toMatchObject([
        { kind: "result", state: "cut off" },
        { kind: "message", text: "Cancelled." },
    ]);
    // Rows are counted from 0, but their values from 1. With 3000 rows, `last` is 2999, and
    // copying from 2999 to 3000 gives the text "3000".
    const last = rowsOf({ entries }) - 1;
    const { id } = entries[0] as Entry & { kind: "result" };
    expect(await copy(id, { rows: [{ from: last, to: last + 1 }], columns: [0] }, "tabs")).toBe(String(last + 1));
    expect((await watched.run("tab", "select count(*) from basket")).entries).toMatchObject([{ kind: "result", state: "complete" }]);
});

test("a copy in progress completes even if the next run replaces its result, and a deleted cache folder is recreated", async () => {
    const { handlers, run, rows } = watched;
    await handlers.connect("tab", "shop");
    const { entries } = await run("tab", "with recursive n(i) as (select 1 union all select i + 1 from n where i < 60000) select i from n");
    const { id } = entries[0] as Entry & { kind: "result" };
    let copied = "";
    // Only the first part finds `copied` empty. At that moment another run replaces the result in
    // the tab, so whatever is still to be copied comes from a result that the tab no longer shows.
    const send = async (part: string): Promise<void> => {
        if (copied === "") {
            await run("tab", "select 1");
        }
        copied += part;
    };
    await handlers.text.lasting(
        { signal: new AbortController().signal, send },
        id,
        { rows: [{ from: 0, to: 60_000 }], columns: [0] },
        "tabs",
        false,
    );
    expect(copied.split(/\r?\n/).slice(-1)).toEqual(["60000"]);
    // The session is still open when its folder disappears, so the next run has to create the
    // folder again before it can store a row.
    remove(join(folder, "results"));
    expect(rows((await run("tab", "select count(*) from product")).entries[0])).toEqual([["2"]]);
});

test("a commit is added to the last run, whose rows stay", async () => {
    const { handlers, run, until, rows } = watched;
    await handlers.connect("tab", "shop");
    // Setting `id` to itself changes no value, but SQLite counts both rows as changed, which gives
    // the entry "1 changed" below.
    const { state } = await run("tab", "begin", "update product set id = id", "select count(*) from product");
    await handlers.run("tab", [{ text: "commit" }], true);
    // The session was idle before the commit as well, so the phase alone could match too early.
    // The transaction is "none" only after the commit.
    const after = await until("tab", (seen) => seen.state.phase === "idle" && seen.state.transaction === "none");
    // The run keeps its number and grows from three statements to four, so the commit has the
    // index 3.
    expect(after.state.run).toMatchObject({ number: state.run!.number, statement: 3, statements: 4, failed: false });
    expect(after.entries.map(({ statement, kind }) => `${statement} ${kind}`)).toEqual(["0 done", "1 changed", "2 result", "3 done"]);
    expect(rows(after.entries[2])).toEqual([["2"]]);
});

test("a tab that is closed and immediately reopened gets a new session", async () => {
    const { handlers, run, rows } = watched;
    await handlers.connect("tab", "shop");
    await run("tab", "create temp table basket(product)");
    // Not awaited on purpose: the tab connects again while its old session is still closing. If it
    // got that session back, the temporary table would be counted below.
    const closing = handlers.end("tab", true);
    await handlers.connect("tab", "shop");
    await closing;
    expect(rows((await run("tab", "select count(*) from sqlite_temp_schema")).entries[0])).toEqual([["0"]]);
});

test("a script that is cancelled before it could be sent never runs", async () => {
    const { handlers, run, rows } = watched;
    // Neither promise is awaited, so the cancel arrives while the session is being opened. The
    // waiting script must then fail together with the connection, not stay queued for the next
    // one.
    const connecting = handlers.connect("tab", "shop");
    const running = handlers.run("tab", [{ text: "delete from product" }]);
    expect(await handlers.cancel("tab")).toBe(true);
    await expect(connecting).rejects.toThrow("Connecting was cancelled.");
    await expect(running).rejects.toThrow("Connecting was cancelled.");
    await handlers.connect("tab", "shop");
    // This time the session exists, and the cancel follows before the script has been awaited. The
    // single entry "Cancelled." and the two remaining rows prove that the DELETE wasn't executed.
    const begun = handlers.run("tab", [{ text: "delete from product" }]);
    await handlers.cancel("tab");
    await begun;
    expect(watched.seen("tab").entries).toMatchObject([{ text: "Cancelled." }]);
    expect(rows((await run("tab", "select count(*) from product")).entries[0])).toEqual([["2"]]);
});

test("a long script of quick statements can be cancelled", async () => {
    const { handlers, until } = watched;
    await handlers.connect("tab", "shop");
    // SQLite's statements don't wait for anything, so a billion of them would keep the process
    // from hearing a cancel. It gets through because the run pauses before a statement once 20 ms
    // have passed since its last pause.
    await handlers.run("tab", [{ text: "insert into product(name) values('Cup')", times: 1e9 }]);
    await until("tab", ({ entries }) => entries.length > 1000);
    expect(await handlers.cancel("tab")).toBe(true);
});

test("a session whose statement can't be cancelled can be ended, which rolls back its transaction", async () => {
    const { handlers, run, until, rows } = watched;
    await handlers.connect("tab", "shop");
    expect((await run("tab", "begin", "delete from product")).state).toMatchObject({ transaction: "open", pendingRows: 2 });
    await handlers.run("tab", [{ text: busy }]);
    // False means that the cancel had no effect: `busy` returns no row at which it could be
    // stopped. Ending the session is what remains.
    expect(await handlers.cancel("tab")).toBe(false);
    await handlers.end("tab", false);
    const { state, entries } = await until("tab", ({ state }) => state.phase === "none");
    expect(state.transaction).toBe("none");
    expect(entries.at(-1)).toMatchObject({
        severity: "error",
        text: "The session was ended. Its open transaction with 2 changed rows is rolled back, unless the running statement committed it. Temporary tables and settings are gone.",
    });
    await expect(handlers.run("tab", [{ text: "select 1" }])).rejects.toThrow("no session");
    await handlers.connect("tab", "shop");
    // Both products are back, so the uncommitted DELETE went away with the process.
    expect(rows((await run("tab", "select count(*) from product")).entries[0])).toEqual([["2"]]);
});

test("a session whose process dies is shown as lost, keeps its rows, and is only reopened by the user", async () => {
    const { handlers, until, rows } = watched;
    await handlers.connect("tab", "shop");
    await handlers.run("tab", [{ text: endless }]);
    await until("tab", ({ entries }) => entries[0]?.kind === "result" && entries[0].rows > 1000);
    // For SQLite, the number of a session is the id of its process. SIGKILL gives the process no
    // chance to report anything or to finish its files.
    process.kill(Number(watched.seen("tab").state.number), "SIGKILL");
    const { state, entries } = await until("tab", ({ state }) => state.phase === "lost");
    expect(state.why).toMatch(
        /^The session's process ended unexpectedly: it was killed by another program or the system\. It isn't known whether/,
    );
    expect(entries[0]).toMatchObject({ kind: "result", state: "cut off" });
    // Asks for the first 500 rows instead of all that arrived. The last of them must hold 500,
    // because the query counts up from 1.
    expect(rows({ ...entries[0]!, rows: 500 } as Entry).at(-1)).toEqual(["500"]);
    await expect(handlers.run("tab", [{ text: "select 1" }])).rejects.toThrow("no session");

    // The window shows the rows as long as there is a run, also when the next session is on another connection.
    await handlers.connect("tab", "shopToRead");
    // The run still belongs to `shop`, although the tab is now connected to `shopToRead`. The next
    // line compares the tab's present state with the run and entries from before the reconnection.
    expect(state.run).toMatchObject({ connection: "shop" });
    expect(watched.seen("tab")).toMatchObject({ state: { phase: "idle", run: state.run }, entries });
});

test("when the back end is killed, its sessions end, and the next start reports what was lost", async () => {
    const tool = JSON.stringify(new URL("../../tools/sessionTest.ts", import.meta.url).href);
    // The back end must be a process of its own, because it is killed without a chance to clean
    // up. JSON.stringify turns paths and SQL into literals, so backslashes and quotes survive. The
    // timer leaves the endless statement 300 ms to start before the number is printed.
    const script = `
        const { openWatchedSessions } = await import(${tool});
        const { handlers, run, seen } = openWatchedSessions(${JSON.stringify(folder)}, { shop: { file: ${JSON.stringify(join(folder, "shop.db"))} } });
        await handlers.connect("other", "shop");
        await run("other", "begin", "delete from product where id = 1");
        await handlers.run("other", [{ text: ${JSON.stringify(busy)} }]);
        setTimeout(() => console.log(seen("other").state.number), 300);`;
    const backEnd = spawn(process.execPath, ["--import", "tsx", "--input-type=module", "-e", script], {
        stdio: ["ignore", "pipe", "inherit"],
    });
    const [session] = (await once(backEnd.stdout, "data")).map(Number) as [number];
    expect(isRunning(session)).toBe(true);
    backEnd.kill("SIGKILL");
    // Nobody tells the session to end, and it is in the middle of a statement that never finishes.
    // It takes a moment to disappear, hence the polling.
    await expect.poll(() => isRunning(session)).toBe(false);

    // This instance uses the same folder, so it ends before the next one opens it. `afterEach`
    // ends it once more, which must do no harm.
    await watched.end();
    const next = openWatchedSessions(folder, { shop: { file: join(folder, "shop.db") } });
    const { state } = await next.until("other", () => true);
    // With its server, the next run asks before it opens another session.
    expect(state).toMatchObject({ connection: "shop", server: expect.stringContaining("SQLite"), phase: "lost", transaction: "none" });
    // The one changed row is the deleted product. Its count was known to the killed back end, so
    // it must have been stored before the kill.
    expect(state.why).toMatch(/^Pelquin didn't shut down properly\. Its open transaction with 1 changed row is rolled back/);
    expect(readdirSync(join(folder, "results"))).toHaveLength(1);
    await next.end();
});

test("a missing or locked database file is reported, and no file is created", async () => {
    const { handlers, seen } = watched;
    await expect(handlers.connect("tab", "typo")).rejects.toMatchObject({ code: "ENOENT" });
    // SQLite creates a missing file by default when it opens a database, so a mistyped path would
    // otherwise appear as an empty database.
    expect(existsSync(join(folder, "typo.db"))).toBe(false);
    expect(seen("tab").state).toMatchObject({ phase: "lost", why: `There is no file ${join(folder, "typo.db")}.` });
    const other = new DatabaseSync(join(folder, "shop.db"));
    // An exclusive lock also keeps others from reading, so even connecting fails. The immediate
    // one further down blocks only writing: the connected session gets an error for its DELETE and
    // stays usable.
    other.exec("begin exclusive");
    await expect(handlers.connect("tab", "shop")).rejects.toThrow("locked by another program");
    other.exec("commit");
    await handlers.connect("tab", "shop");
    other.exec("begin immediate");
    expect((await watched.run("tab", "delete from product")).entries).toMatchObject([{ severity: "error", text: "database is locked" }]);
    // Closing the connection rolls back its transaction and releases the lock, so the same DELETE
    // now succeeds in the same session.
    other.close();
    expect((await watched.run("tab", "delete from product")).entries).toMatchObject([{ kind: "changed", rows: 2 }]);
});

test("a database file that another program has replaced is opened again, but not in a transaction", async ({ skip }) => {
    skip(onWindows, "an open file can't be replaced there");
    const { handlers, run } = watched;
    await handlers.connect("tab", "shop");
    await run("tab", "begin");
    // An empty file is a valid SQLite database without tables. Renaming it over the old one leaves
    // the session with the old file, which stays readable as long as it is open.
    writeFileSync(join(folder, "new.db"), "");
    renameSync(join(folder, "new.db"), join(folder, "shop.db"));
    // Inside the transaction, the session must stay with the old file and its two rows. The empty
    // object matches whatever entry the commit leaves. Only the next run, outside a transaction,
    // moves to the new file.
    expect((await run("tab", "select * from product", "commit")).entries).toMatchObject([{ kind: "result", rows: 2 }, {}]);
    expect((await run("tab", "select * from product")).entries).toMatchObject([
        { severity: "info", text: expect.stringContaining("replaced") as string },
        { severity: "error", text: "no such table: product" },
    ]);
    expect((await run("tab", "create table product(id)")).state).toMatchObject({ run: { failed: false } });

    // SQLite would write the rows of the old file's log into the new file.
    await run("tab", "pragma journal_mode = wal", "insert into product values (1)");
    writeFileSync(join(folder, "new.db"), "");
    renameSync(join(folder, "new.db"), join(folder, "shop.db"));
    expect((await run("tab", "select * from product")).entries).toMatchObject([
        { severity: "error", text: expect.stringContaining("first delete") as string },
    ]);
});

test("a read-only SQLite session can't change any file", async () => {
    const { handlers, run } = watched;
    await handlers.connect("tab", "shopToRead");
    const file = (name: string): string => `'${join(folder, name)}'`;
    // Some of these hide a change behind a harmless first statement, lift the read-only setting or
    // attach another file, so looking at the first word wouldn't be enough. They share one
    // session, so what one of them achieves would carry over to the next.
    for (const attack of [
        "delete from product",
        "select 1; delete from product",
        "pragma query_only = 0; delete from product",
        "pragma journal_mode = wal",
        `vacuum into ${file("copy.db")}`,
        `attach ${file("new.db")} as other; create table other.t(a)`,
        `attach ${file("shop.db")} as other; delete from other.product`,
    ]) {
        // The statement is passed as the message of the expectation, so that a failure in the loop
        // names it.
        expect((await run("tab", attack)).state.run!.failed, attack).toBe(true);
    }
    expect(readdirSync(folder).toSorted()).toEqual(["results", "shop.db"]);
    expect((await run("tab", "select * from product")).entries).toMatchObject([{ rows: 2 }]);
});

test("a session of the back end returns all rows, in memory or in blocks, or fails", async () => {
    const session = await watched.open("shop");
    expect(await session.rows({ text: "select name from product where id = ?", parameters: [1] })).toEqual([["Cup"]]);
    const counted = "with recursive n(i) as (select 1 union all select i + 1 from n where i < 200000) select i, 'text' || i from n";
    // A result above the limit is an error. It isn't cut off, as the caller could take a part for
    // the whole.
    await expect(session.query(counted, { mostRows: 1000 })).rejects.toThrow("more than 1000 rows");
    // `select ` takes up the places 0 to 6, so `nope` begins at 7 and ends before 11.
    await expect(session.rows("select nope from product")).rejects.toMatchObject({ name: "StatementError", place: { from: 7, to: 11 } });
    let rows = 0;
    let isTaking = false;
    // Blocks must come one at a time. The pause with setImmediate gives a second block the chance
    // to arrive too early, and `isTaking` would then still be true.
    await session.stream(counted, async (block) => {
        expect(isTaking).toBe(false);
        isTaking = true;
        rows += block.length;
        await new Promise(setImmediate);
        isTaking = false;
    });
    expect(rows).toBe(200_000);
    const cancelled = new AbortController();
    setTimeout(() => cancelled.abort(new Error("Enough")), 200);
    // Without a limit on the rows, only the signal can end this query. The error is the reason
    // given to `abort`, and the DELETE after it shows that the session is still usable.
    await expect(session.query(endless, { signal: cancelled.signal, mostRows: Infinity })).rejects.toThrow("Enough");
    expect((await session.query("delete from product")).changed).toBe(2);
    await session.close();
    await expect(session.rows("select 1")).rejects.toThrow();
});

test("the plan of a statement comes from the tab's own session and leaves the last run's results alone", async () => {
    const { handlers, run, explain } = watched;
    const gone = new AbortController();
    await expect(explain("tab", "select 1", gone.signal)).rejects.toThrow("no session");
    await handlers.connect("tab", "shop");
    await run("tab", "create temp table basket(product)", "select 1");
    // Only the session that created `basket` can see it, so a plan without an error proves that no
    // other session was asked.
    const { plans, messages } = await explain("tab", "select * from basket", gone.signal);
    expect({ plans, messages }).toEqual({ plans: ["QUERY PLAN\n`--SCAN basket\n"], messages: [] });
    // The two entries are those of the run before. A plan adds none, and its errors are returned
    // as messages.
    expect(watched.seen("tab").entries).toHaveLength(2);
    expect((await explain("tab", "select * from nowhere", gone.signal)).messages).toMatchObject([{ text: "no such table: nowhere" }]);
    expect((await run("tab", "select * from basket")).entries).toMatchObject([{ kind: "result", rows: 0 }]);
});
