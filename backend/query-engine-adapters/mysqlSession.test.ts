/*
 * Runs MySQL sessions against a real server, MariaDB or MySQL, and skips everything if there is
 * none. Most tests share one session and its `notes` table, so they depend on their order and must
 * leave its three rows in place, which several of them count. Tests of read-only access,
 * certificates and lost connections open sessions of their own. Expectations branch on `onMysql`
 * where the two servers answer differently.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { certifiedName } from "../../tools/certificate.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { recordRun } from "../../tools/recordRun.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { openMysqlSession } from "./mysqlSession.ts";

/**
 * Awaited at the top level because `describe.runIf` needs the answer while the tests are still
 * being collected.
 */
const server = await databaseServer("mariadb");
const bytes = (...values: number[]) => Buffer.from(values);
/**
 * Makes a table of the numbers from 1 to `most` without storing anything: `numbers(3)` expands the
 * array `[0,0,0]`, and the ordinality counts its elements as 1, 2, 3.
 */
const numbers = (most: number): string => `json_table(concat('[', repeat('0,', ${most - 1}), '0]'), '$[*]' columns (n for ordinality))`;

/** A query with this number of bytes. */
const withLength = (bytes: number): string => `select '${"x".repeat(bytes - 13)}' > 1`;

describe.runIf(server)("a MySQL session", () => {
    const connection: SavedConnection = {
        id: "m",
        engine: "mysql",
        name: "m",
        host: "127.0.0.1",
        port: server?.port,
        user: "root",
        tls: "off",
    };
    // Unless a test passes its own `onLost`, a lost connection counts as a failure.
    const open = (more: Partial<SavedConnection> = {}, onLost: (why: string) => void = (why) => expect.fail(why)) =>
        openMysqlSession({ connection: { ...connection, ...more }, secrets: {} }, onLost);
    let session: EngineSession;
    const run = (text: string) => recordRun(session, text);
    beforeAll(async () => {
        session = await open();
        await run("create database sessions");
        await run("use sessions");
        await run("create table notes (id int primary key, text varchar(20)) engine = innodb");
        await run("insert into notes values (1, 'one'), (2, 'two'), (3, 'three')");
    });
    afterAll(() => session.close());

    test("each value is read exactly as the server has it, with its type", async () => {
        type Case = [expression: string, type: string, kind: string, value: unknown];
        // MySQL has a JSON type of its own and rewrites the text with a space after the colon. The
        // MariaDB cases depend on the extended format and type name that come with a column, and
        // 1.10 must keep its last zero.
        const own: Case[] = onMysql
            ? [["cast('{\"a\": 1.5}' as json)", "json", "json", '{"a": 1.5}']]
            : [
                  ["json_compact('{\"a\": 1.10}')", "json", "json", '{"a":1.10}'],
                  ["cast('::1' as inet6)", "inet6", "text", "::1"],
              ];
        // These values break if they pass through a JavaScript number or `Date`:
        // 18446744073709551615 is far above 2^53, and 02:30 on 2019-03-31 was skipped by the
        // clocks of many European zones. The text with the emoji has 7 characters for the server,
        // though JavaScript counts 8 units, hence `varchar(7)`. The point starts with four bytes
        // for its reference system, then one for the byte order, four for the type and two
        // doubles.
        const cases: Case[] = [
            ["cast(18446744073709551615 as unsigned)", "bigint unsigned", "number", "18446744073709551615"],
            [
                "cast('1234567890123456789012345678.0123456789' as decimal(38,10))",
                "decimal(38,10)",
                "number",
                "1234567890123456789012345678.0123456789",
            ],
            ["id", "int", "integer", "1"],
            ["0.1e0 + 0.2e0", "double", "number", "0.30000000000000004"],
            ["cast('2024-02-29 23:59:59.123456' as datetime(6))", "datetime(6)", "timestamp", "2024-02-29 23:59:59.123456"],
            ["cast('2019-03-31 02:30:00' as datetime)", "datetime", "timestamp", "2019-03-31 02:30:00"],
            ["cast('0001-01-01' as date)", "date", "date", "0001-01-01"],
            ["cast('-838:59:58.000001' as time(6))", "time(6)", "time", "-838:59:58.000001"],
            ["text", "varchar(20)", "text", "one"],
            ["'Zoë 😀 \\0'", "varchar(7)", "text", "Zoë 😀 \0"],
            ["x'00ff'", "varbinary(2)", "binary", bytes(0, 255)],
            ...own,
            [
                "point(1, 2)",
                onMysql ? "geometry" : "point",
                "spatial",
                bytes(0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xf0, 0x3f, 0, 0, 0, 0, 0, 0, 0, 0x40),
            ],
            ["''", "varchar(0)", "text", ""],
            ["null", "null", "text", null],
        ];
        // All expressions share one row, so a value, type or kind is matched to its case by
        // position. `id` and `text` are real columns, which is why the query reads from `notes`.
        const { told } = await run(`select ${cases.map(([expression]) => expression).join(", ")} from notes where id = 1`);
        expect(told).toMatchObject([{ rows: [cases.map((case_) => case_[3])], state: "complete" }]);
        // The check with `in` narrows the type and also makes the test fail if something other
        // than a result came first.
        expect("columns" in told[0]! && told[0].columns.map(({ type, kind }) => [type, kind])).toEqual(
            cases.map((case_) => case_.slice(1, 3)),
        );

        // The space keeps the name from being that of a function.
        await run(
            "create table position (a tinyint(1), b bit(1), c bit(10), d enum('x', 'y'), e text, f blob, g year, h binary(2), i char(3), j timestamp(3))",
        );
        await run("insert into position values (1, 1, b'1010101010', 'y', 'e', 'f', 2024, 'h', 'i', '2024-01-01 00:00:00.5')");
        const kinds = await run("select * from position");
        // TEXT and BLOB get no prefix here, since only lengths below 256 or from 65,536 on add
        // one.
        expect("columns" in kinds.told[0]! && kinds.told[0].columns.map(({ type }) => type).join()).toBe(
            "tinyint(1),bit(1),bit(10),enum,text,blob,year,binary(2),char(3),timestamp(3)",
        );
        // `bit(1)` is read as a digit, but `bit(10)` as bytes: 1010101010 splits into 10 and
        // 10101010, which are 2 and 170. The server pads `binary(2)` with a zero byte and the
        // fraction .5 to three digits.
        const row = ["1", "1", bytes(2, 170), "y", "e", bytes(102), "2024", bytes(104, 0), "i", "2024-01-01 00:00:00.500"];
        expect(kinds.told).toMatchObject([{ rows: [row] }]);
    });

    test("results, counts and messages arrive in order, and errors have a position", async () => {
        await run("create procedure stopping() begin select 1; select 2; signal sqlstate '45000' set message_text = 'stop'; end");
        // Results that arrived before the error stay complete, although the run as a whole has
        // failed. MariaDB adds a note about the place in the procedure.
        expect(await run("call stopping()")).toMatchObject({
            worked: false,
            told: [
                { rows: [["1"]], state: "complete" },
                { rows: [["2"]], state: "complete" },
                { severity: "error", text: "stop" },
                ...(onMysql ? [] : [{ severity: "info", text: "At line 2 in sessions.stopping" }]),
            ],
        });
        expect((await run("select cast('x' as signed)")).told).toMatchObject([{ rows: [["0"]] }, { severity: "warning", code: "1292" }]);
        expect((await run("delete from notes where id = 9")).told).toEqual([{ changed: 0 }]);
        // Two rows match, but the second one already has the text 'two', so only one changes. The
        // count is of rows found, and the summary appears because 2 and 1 differ.
        expect((await run("update notes set text = 'two' where id < 3")).told).toMatchObject([
            { changed: 2 },
            { text: "Rows matched: 2, Changed: 1, Warnings: 0" },
        ]);
        for (const [text, marked] of [
            ["select '😀',\n  text frm notes n", "notes"],
            ["select '😀', nope from notes", "nope"],
            ["select * from nowhere", "nowhere"],
            ["select 1 +", "+"],
        ] as const) {
            const [message] = (await run(text)).told;
            // Without a place, `slice` returns the whole text, and the comparison fails.
            const { from, to } = ("place" in message! && message.place) || {};
            expect(text.slice(from, to)).toBe(marked);
        }
    });

    test("the session reports its state, and texts stay intact whatever the script sets", async () => {
        expect(session.server).toMatch(onMysql ? /^MySQL \d+\.\d+\.\d+$/ : /^MariaDB \d+\.\d+\.\d+$/);
        expect([session.transaction(), session.database()]).toEqual(["none", "sessions"]);
        // This limit is in seconds, so the server waits up to a day for a client that has paused
        // reading rows.
        expect((await run("select @@net_write_timeout")).told).toMatchObject([{ rows: [["86400"]] }]);
        await run("start transaction");
        // An unknown column fails only this statement, so the transaction stays open.
        await run("select nope");
        expect(session.transaction()).toBe("open");
        await run("rollback");
        expect(session.transaction()).toBe("none");
        // Latin1 has no emoji, so the text would be damaged if this setting took effect on it. The
        // question mark must also survive, since no parameters are given.
        await run("set names latin1");
        expect(await run("select 'Zoë 😀', '?'")).toMatchObject({ told: [{ rows: [["Zoë 😀", "?"]] }] });
        await run("set names utf8mb4");
        await session.ping();
        // The value ends in a backslash, which would swallow the closing quote if it were inserted
        // unescaped.
        expect(await recordRun(session, { text: "select ?, ?", parameters: ["it's \\", null] })).toMatchObject({
            told: [{ rows: [["it's \\", null]] }],
        });
        // The outcome of the statement itself isn't checked, only that no line of the file became
        // a row.
        await run("load data local infile '/etc/hostname' into table notes");
        expect(await run("select count(*) from notes")).toMatchObject({ told: [{ rows: [["3"]] }] });
    });

    test("the server pauses while rows can't be stored, and a cancelled statement leaves the session unchanged", async () => {
        // A temporary table vanishes with its connection, so finding it at the end proves that
        // cancelling didn't reconnect.
        await run("create temporary table mine as select 1 a");
        let resting = false;
        let rowsWhileResting = 0;
        // Row 1000 returns a promise that holds the rows back for 200 ms. It isn't counted itself,
        // because `resting` is only set after the addition.
        const { told } = await recordRun(session, `select n from ${numbers(500_000)} numbers`, (row) => {
            rowsWhileResting += Number(resting);
            resting ||= row === 1000;
            return row === 1000 ? wait(200).then(() => void (resting = false)) : undefined;
        });
        expect(rowsWhileResting).toBe(0);
        expect("rows" in told[0]! && told[0].rows.length).toBe(500_000);
        // The first statement keeps sending rows, 250 billion if left alone, while the second is
        // silent. Cancelling has to work in both states.
        for (const endless of [`select a.n from ${numbers(500_000)} a, ${numbers(500_000)} b`, "select sleep(60)"]) {
            const running = run(endless);
            await wait(100);
            session.cancel();
            expect((await running).worked).toBe(false);
        }
        expect(await run("select * from mine")).toMatchObject({ worked: true, told: [{ rows: [["1"]] }] });
    });

    test("a statement that is too long for the server doesn't end the session", async () => {
        const [most] = await recordRun(session, "select @@max_allowed_packet").then(({ told }) =>
            "rows" in told[0]! ? told[0].rows[0]! : [],
        );
        // With a limit of 16,777,216, this query has 16,777,212 bytes, 13 of them around the x's.
        // One byte more is refused.
        expect(await run(withLength(Number(most) - 4))).toMatchObject({ worked: true });
        expect(await run(withLength(Number(most) - 3))).toMatchObject({
            told: [{ text: expect.stringContaining("max_allowed_packet") as string }],
        });
    });

    test("a read-only connection can't write", async () => {
        const reader = await open({ readOnly: true, database: "sessions" });
        await run("create procedure counts() select count(*) from notes");
        expect(await recordRun(reader, "call counts()")).toMatchObject({ worked: true });
        await run("create procedure sly() begin start transaction read write; insert into notes values (8, 'eight'); commit; end");
        // Order matters: the inserts of 5 and 7 each follow a statement that tries to make the
        // session writable. Single outcomes aren't checked, as some of the syntax is MariaDB's
        // own.
        for (const text of [
            "insert into notes values (4, 'four')",
            "create table more (a int)",
            "set session transaction read write",
            "insert into notes values (5, 'five')",
            "set statement tx_read_only = 0 for insert into notes values (6, 'six')",
            "start transaction read write",
            "insert into notes values (7, 'seven')",
            "call sly()",
            "begin not atomic start transaction read write; insert into notes values (9, 'nine'); commit; end",
        ]) {
            await recordRun(reader, text);
        }
        // The reader counts the rows itself, so an insert that it hadn't committed would show up
        // too.
        expect(await recordRun(reader, "select count(*) from notes")).toMatchObject({ told: [{ rows: [["3"]] }] });
        await run("drop procedure sly");
        await reader.close();
    });

    test("the certificate is checked as the connection requires", async () => {
        const authorities = server!.certificate;
        // The first case replaces `verify` and needs no authority. The others verify, once with
        // the name derived from the connection and once with an explicit one.
        for (const more of [{ tls: "encrypt" }, { authorities }, { authorities, serverName: certifiedName }] as const) {
            const secure = await open({ tls: "verify", ...more });
            const { told } = await recordRun(secure, "show status like 'ssl_version'");
            expect(told).toMatchObject([{ rows: [["Ssl_version", expect.stringContaining("TLS")]] }]);
            await secure.close();
        }
        await expect(open({ tls: "verify" })).rejects.toThrow("self-signed certificate");
        await expect(open({ tls: "verify", authorities, serverName: "other.example.test" })).rejects.toThrow("other.example.test");
        // A refused login must reject the opening with the server's own message.
        await expect(openMysqlSession({ connection, secrets: { password: "wrong" } }, () => {})).rejects.toThrow("Access denied");
    });

    test("a session that the server ends is reported as lost once, and waiting calls fail", async () => {
        const reasons: string[] = [];
        const ended = await open({}, (why) => reasons.push(why));
        // The expectation is attached before the kill, so the rejection already has a handler when
        // it comes.
        const waiting = expect(recordRun(ended, "select sleep(60)")).rejects.toThrow("The server ended the connection.");
        await wait(100);
        // The shared session ends the other one by its number, which must therefore be the
        // server's connection id.
        await run(`kill ${ended.number}`);
        await waiting;
        await expect(recordRun(ended, "select 1")).rejects.toThrow();
        await ended.close();
        // Neither the later statement nor `close` may report the loss again.
        expect(reasons).toEqual(["The server ended the connection."]);
    });
});
