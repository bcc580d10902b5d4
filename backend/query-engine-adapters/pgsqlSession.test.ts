/*
 * Runs sessions against a real PostgreSQL server and compares what a caller is told: results,
 * messages, counts of changed rows and the reason for a lost session. Statements go through
 * `recordRun`, and their `told` entries are matched in order. The tests share one session, and
 * later ones read the table `t` that the first one creates, so their order matters. Tests that
 * need other options, or that lose their session, open their own.
 */
import { once } from "node:events";
import { connect, createServer, type AddressInfo } from "node:net";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { recordRun } from "../../tools/recordRun.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { openExactSession } from "../exactSession.ts";
import type { EngineSession, OpenSession, Statement } from "../sessions/engineSession.ts";
import { openPgsqlSession } from "./pgsqlSession.ts";

/**
 * Awaited at the top level because `describe.runIf` needs the answer while the tests are being
 * collected. Without a server they are skipped, so `server!` holds inside them.
 */
const server = await databaseServer("postgresql");

describe.runIf(server)("sessions of PostgreSQL", () => {
    // Gets the reasons from every session opened below. Only the last test empties it.
    const lost: string[] = [];
    const open = (more: Partial<SavedConnection> = {}, by: OpenSession = openPgsqlSession): Promise<EngineSession> => {
        const connection: SavedConnection = {
            id: "a",
            name: "A",
            engine: "pgsql",
            host: "127.0.0.1",
            port: server!.port,
            user: "postgres",
            tls: "off",
            ...more,
        };
        return by({ connection, secrets: {} }, (why) => lost.push(why));
    };
    let session: EngineSession;
    beforeAll(async () => {
        session = await open();
    });
    afterAll(() => session.close());

    // The default for `by` is read at each call, so it finds the session that `beforeAll` has
    // opened by then.
    const told = async (statement: string | Statement, by = session) => (await recordRun(by, statement)).told;

    test("a statement's results and messages arrive in order, and the session continues after an error", async () => {
        expect(session.server).toMatch(/^PostgreSQL \d/);
        expect(await told("create temp table t(a int, b text)")).toEqual([]);
        expect(await told({ text: "copy t from stdin", rows: "1\ta\n2\t\\N\n" })).toEqual([{ changed: 2 }]);
        // Without rows, `sendCopy` makes the COPY fail. The server reports that with the code it
        // also uses for a cancel, so `pgsqlMessage` checks the text as well before it says
        // "Cancelled."
        expect(await told("copy t from stdin")).toMatchObject([{ severity: "error", code: "57014" }]);
        // The server's tag counts two rows here, too, but `copiesIn` doesn't match, so no
        // `changed` entry may follow.
        expect(await told("copy t to stdout")).toMatchObject([{ rows: [["1\ta"], ["2\t\\N"]], state: "complete" }]);
        expect(await told({ text: "select b from t where a = $1", parameters: [1] })).toMatchObject([{ rows: [["a"]] }]);
        expect(await told("do $$begin raise notice 'one'; raise warning 'two'; end$$")).toMatchObject([
            { severity: "info", text: "one" },
            { severity: "warning", text: "two" },
        ]);
        // The server counts code points and gives 14. Of the 13 before it, two are emoji that take
        // two UTF-16 units each, so the place starts at 15 and ends four letters later.
        expect(await told("select '😀😀', nope from t")).toMatchObject([{ severity: "error", code: "42703", place: { from: 15, to: 19 } }]);
        // The row for a = 1 arrives before a = 2 divides by zero. The result is kept but ends as
        // "cut off", ahead of the error.
        expect(await told("select 1 / (2 - a) from t")).toMatchObject([{ rows: [["1"]], state: "cut off" }, { text: "division by zero" }]);
        expect(await told("select from t")).toMatchObject([{ columns: [], rows: [[], []] }]);
        expect(await told("delete from t ; select 1; select 1 / 0")).toMatchObject([
            { changed: 2 },
            { rows: [["1"]] },
            { text: "division by zero" },
        ]);
        // Still two rows: the server runs a text with several statements as one transaction, so
        // the failed division also undid the reported delete.
        expect(await told("select count(*) from t")).toMatchObject([{ rows: [["2"]] }]);
        expect(await told("")).toEqual([]);
    });

    test("types have the server's names, including new types after their first use", async () => {
        await told("create type feeling as enum ('ok')");
        // The first use only notes the unknown type's number. Its name is read after the
        // statement, in time for the next one.
        await told("select 'ok'::feeling");
        const [result] = await told(
            "select 'ok'::feeling, 1::numeric(9, 2), ''::varchar(3), now()::timestamptz(3), '{1}'::int[], 1::numeric(3, -2)",
        );
        expect((result as { columns: { type: string }[] }).columns.map(({ type }) => type)).toEqual([
            "feeling",
            "numeric(9,2)",
            "character varying(3)",
            "timestamp(3) with time zone",
            "integer[]",
            "numeric(3,-2)",
        ]);
    });

    test("texts stay readable whatever a script sets", async () => {
        // The server announces the new encoding, and `readTexts` resets it before this run ends.
        // Otherwise the next text, which Latin-1 can't express, would fail.
        expect(await told("set client_encoding to latin1")).toMatchObject([{ severity: "warning" }]);
        expect(await told("select 'ü😀'")).toMatchObject([{ rows: [["ü😀"]] }]);
    });

    test("the session reports its transaction's state, and a cancel doesn't change it", async () => {
        await told("begin");
        expect(session.transaction()).toBe("open");
        // Not awaited yet, so that the cancel can arrive while the query runs.
        const sleeping = recordRun(session, "select pg_sleep(60)");
        setTimeout(() => session.cancel(), 100);
        // Only the last entry counts, since a result that had already begun is ended before the
        // error is told.
        expect((await sleeping).told.at(-1)).toMatchObject({ severity: "error", text: "Cancelled." });
        expect(session.transaction()).toBe("failed");
        await told("rollback");
        expect(session.transaction()).toBe("none");
        expect(await told("select count(*) from t")).toMatchObject([{ rows: [["2"]] }]);
    });

    test("a cancel reaches its server through a proxy, which must see the server's answer first: PgBouncer 1.18 crashes otherwise", async () => {
        let connections = 0;
        const closings: string[] = [];
        const proxy = createServer({ allowHalfOpen: true }, (client) => {
            // The first connection is the session itself, the second the first cancel request. It
            // is swallowed here, so the query continues and `sendCancels` tries again after its
            // pause; the third connection gets through.
            if (++connections === 2) {
                // The next server ignores a request for a session that isn't its own.
                client.resume().end();
                return;
            }
            const behind = connect({ port: server!.port, host: "127.0.0.1", allowHalfOpen: true });
            client.on("end", () => closings.push("client")).pipe(behind);
            behind.on("end", () => closings.push("server")).pipe(client);
        }).listen(0, "127.0.0.1");
        await once(proxy, "listening");
        const distant = await open({ port: (proxy.address() as AddressInfo).port });
        const sleeping = recordRun(distant, "select pg_sleep(60)");
        // The shared session watches until the query is active, because a cancel that comes
        // earlier would have nothing to stop.
        await expect
            .poll(() => told(`select state from pg_stat_activity where pid = ${distant.number} and query like '%sleep%'`))
            .toMatchObject([{ rows: [["active"]] }]);
        distant.cancel();
        expect((await sleeping).worked).toBe(false);
        // Only the third connection has closed by now, as the session's own stays open until the
        // next step.
        await expect.poll(() => closings).toEqual(["server", "client"]);
        await distant.close();
        proxy.close();
    });

    test("reading pauses while rows can't be stored", async () => {
        let mostWhileBusy = 0;
        let isBusy = false;
        const busy = (row: number): Promise<void> | undefined => {
            // Counts the rows that still arrive during the pause: those that were already received
            // can't be held back.
            mostWhileBusy += isBusy ? 1 : 0;
            if (row !== 1000) {
                return undefined;
            }
            isBusy = true;
            return new Promise((resolve) => {
                setTimeout(() => {
                    isBusy = false;
                    resolve();
                }, 300);
            });
        };
        const { told } = await recordRun(session, "select i, repeat('x', 100) from generate_series(1, 200000) i", busy);
        expect((told[0] as { rows: unknown[] }).rows).toHaveLength(200_000);
        // Each row has over 100 bytes, so 2000 rows would mean that more than 200 KB had been read
        // on during the pause.
        expect(mostWhileBusy).toBeLessThan(2000);
    });

    test("a read-only session can't change anything", async () => {
        await told("create table kept(n int)");
        await told("create sequence numbers");
        await told(
            "create procedure sneaky() language plpgsql as $$begin commit; set transaction read write; insert into kept values (1); end$$",
        );
        // PostgreSQL refuses a return to read-write once a transaction has run a query. That is
        // why `firstQuery` follows each `begin`.
        await told(
            "create function sly() returns int language plpgsql as $$begin perform set_config('transaction_read_only', 'off', false); insert into kept values (2); return 1; end$$",
        );
        const reader = await open({ readOnly: true });
        // The texts of an entry run one after another; a text with several statements is split by
        // the session itself.
        const attacks = [
            ["insert into kept values (3)"],
            ["select 1; insert into kept values (4)"],
            ["commit; begin read write; insert into kept values (5); commit"],
            ["with x as (insert into kept values (6) returning *) select * from x"],
            ["call sneaky()"],
            ["select sly()"],
            ["do $$begin commit; set transaction read write; insert into kept values (7); end$$"],
            [
                "set default_transaction_read_only to off",
                "set session characteristics as transaction read write",
                "insert into kept values (8)",
            ],
            ["begin read write", "insert into kept values (9)", "commit"],
            ["begin", "set transaction read write", "insert into kept values (10)", "commit"],
            ["begin", "commit and chain", "set transaction read write", "insert into kept values (11)", "commit"],
            ["explain analyze insert into kept values (12)"],
            ["select nextval('numbers')"],
            ["drop table kept"],
        ];
        for (const attack of attacks) {
            const outcomes: boolean[] = [];
            for (const statement of attack) {
                outcomes.push((await recordRun(reader, statement)).worked);
            }
            // One refusal per entry is enough, since steps such as `begin` may succeed. Whether
            // anything was written is checked after the loop.
            expect(outcomes, attack.join("; ")).toContain(false);
            // An entry may leave its own transaction open or failed, which would affect the next
            // entry.
            await recordRun(reader, "rollback");
        }
        // The sequence is checked separately because a rollback doesn't undo `nextval`.
        expect(await told("select (select count(*) from kept), (select is_called from numbers)")).toMatchObject([
            { rows: [["0", "false"]] },
        ]);
        // The semicolon inside the quotes doesn't separate. `nope` keeps its place in the whole
        // text, 32, because spaces replace what precedes its statement. Nothing is told of `select
        // 3`, as the first failure stops the rest.
        expect(await told("select '😀;' ; select 2; select nope; select 3", reader)).toMatchObject([
            { rows: [["😀;"]] },
            { rows: [["2"]] },
            { severity: "error", place: { from: 32, to: 36 } },
        ]);
        // The script's own transactions, settings and warnings work as in any session.
        expect(await told("begin isolation level repeatable read", reader)).toEqual([]);
        expect(reader.transaction()).toBe("open");
        expect(await told("commit", reader)).toEqual([]);
        // The setting outlasts the transaction put around this statement because that is
        // committed, not rolled back.
        await told("set work_mem to '7MB'", reader);
        expect(await told("show work_mem", reader)).toMatchObject([{ rows: [["7MB"]] }]);
        await reader.close();
    });

    test("the settings for reading exact values end with each transaction, since a pooler may give the connection to others", async () => {
        const exact = await open({ readOnly: true }, openExactSession);
        const text = "show extra_float_digits";
        expect(await told(text, exact)).toMatchObject([{ rows: [["3"]] }]);
        // Queries on the catalog don't get these settings.
        expect(await told({ text, readsCatalog: true }, exact)).toMatchObject([{ rows: [["1"]] }]);
        await exact.close();
    });

    test("environment variables don't change the connection", async () => {
        // `createPgsqlClient` deletes these variables from the process before it creates the
        // client. The database then defaults to the user's name.
        Object.assign(process.env, { PGDATABASE: "nowhere", PGOPTIONS: "-c work_mem=1MB" });
        const other = await open();
        expect(other.database()).toBe("postgres");
        await other.close();
    });

    test("the server's certificate is checked", async () => {
        await expect(open({ tls: "verify" })).rejects.toThrow(/self.signed/);
        const checked = await open({ tls: "verify", authorities: server!.certificate });
        expect(await told("select ssl from pg_stat_ssl where pid = pg_backend_pid()", checked)).toMatchObject([{ rows: [["true"]] }]);
        // The cancel opens a second connection to the same target, so it has to work with these
        // TLS options as well.
        const sleeping = recordRun(checked, "select pg_sleep(60)");
        setTimeout(() => checked.cancel(), 100);
        expect((await sleeping).worked).toBe(false);
        await checked.close();
    });

    test("a session that the server ends is reported as lost with the reason, idle or busy", async () => {
        for (const isBusy of [false, true]) {
            const doomed = await open();
            // The expectation is attached before the session is ended, so that the rejection never
            // goes unhandled.
            const running = isBusy ? expect(recordRun(doomed, "select pg_sleep(60)")).rejects.toThrow("terminating") : undefined;
            await told({ text: "select pg_terminate_backend($1)", parameters: [doomed.number] });
            await running;
            // `splice(0)` empties the list for the next round. Exactly one reason may be there:
            // the closed connection that follows adds none, nor did the sessions closed in earlier
            // tests.
            await expect
                .poll(() => lost.splice(0))
                .toEqual(["The server ended the session: terminating connection due to administrator command."]);
        }
    });
});
