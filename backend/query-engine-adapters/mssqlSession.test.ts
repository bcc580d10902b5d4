import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, expect, test } from "vitest";
import { certifiedName, makeCertificate } from "../../tools/certificate.ts";
import { recordRun } from "../../tools/recordRun.ts";
import {
    bytes,
    inChunks,
    int,
    integer,
    nvarchar,
    say,
    sized,
    startScriptedSqlServer,
    types,
    type Script,
} from "../../tools/scriptedSqlServer.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { openMssqlSession } from "./mssqlSession.ts";

const ends: (() => unknown)[] = [];
afterAll(() => ends.forEach((end) => end()));

type Options = Parameters<typeof startScriptedSqlServer>[1];

const whoAnswers = Buffer.concat([
    say.columns(["", types.int], ["", types.nvarchar], ["", types.nvarchar]),
    say.row(int(57), nvarchar("16.0.4105.2"), nvarchar("3")),
    say.done({ rows: 1, last: true }),
]);

async function open(
    script: Script,
    { onLost = (why: string): void => expect.fail(why), ...more }: Partial<SavedConnection> & { onLost?: (why: string) => void } = {},
    options?: Options,
): Promise<EngineSession> {
    const server = await startScriptedSqlServer(
        (batch, conversation) => (batch.startsWith("select @@spid") ? whoAnswers : script(batch, conversation)),
        options,
    );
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

const day = (text: string) => integer(Date.parse(text) / 86_400_000 + 719_162, 3);
const money = (value: bigint) => Buffer.concat([integer(value >> 32n, 4), integer(value & 0xffffffffn, 4)]);
const variant = (type: number, described: Buffer, value: Buffer) =>
    Buffer.concat([integer(2 + described.length + value.length, 4), bytes(type, described.length), described, value]);

test("each value comes as the server has it, with its type", async () => {
    const real = Buffer.alloc(4);
    real.writeFloatLE(0.1);
    const double = Buffer.alloc(8);
    double.writeDoubleLE(0.1 + 0.2);
    const point = bytes(0, 0, 0, 0, 1, 12);
    const cases: [type: string, kind: string, described: Buffer, sent: Buffer, value: string | Buffer | null][] = [
        [
            "decimal(38,10)",
            "number",
            bytes(0x6a, 17, 38, 10),
            sized(bytes(0), integer(12345678901234567890123456780123456789n, 16)),
            "-1234567890123456789012345678.0123456789",
        ],
        ["numeric(3,3)", "number", bytes(0x6c, 5, 3, 3), sized(bytes(1), integer(5, 4)), "0.005"],
        ["money", "number", bytes(0x6e, 8), sized(money(-9223372036854775807n)), "-922337203685477.5807"],
        ["smallmoney", "number", bytes(0x6e, 4), sized(integer(-1, 4)), "-0.0001"],
        ["bigint", "number", bytes(0x26, 8), sized(integer(9007199254740993n, 8)), "9007199254740993"],
        ["int", "integer", types.int, int(-7), "-7"],
        ["int", "integer", types.int, int(null), null],
        ["bit", "boolean", bytes(0x68, 1), sized(bytes(1)), "1"],
        ["real", "number", bytes(0x6d, 4), sized(real), "0.1"],
        ["float", "number", bytes(0x6d, 8), sized(double), "0.30000000000000004"],
        ["datetime2(7)", "timestamp", bytes(0x2a, 7), sized(integer(863999999999n, 5), day("9999-12-31")), "9999-12-31 23:59:59.9999999"],
        ["datetime", "timestamp", bytes(0x6f, 8), sized(integer(45000, 4), integer(25919999, 4)), "2023-03-17 23:59:59.997"],
        ["datetime", "timestamp", bytes(0x6f, 8), sized(integer(-53690, 4), integer(0, 4)), "1753-01-01 00:00:00.000"],
        ["smalldatetime", "timestamp", bytes(0x6f, 4), sized(integer(45000, 2), integer(1439, 2)), "2023-03-17 23:59:00"],
        ["date", "date", bytes(0x28), sized(day("0001-01-01")), "0001-01-01"],
        ["time(7)", "time", bytes(0x29, 7), sized(integer(1, 5)), "00:00:00.0000001"],
        [
            "datetimeoffset(7)",
            "instant",
            bytes(0x2b, 7),
            sized(integer(842400000001n, 5), day("2024-02-28"), integer(330, 2)),
            "2024-02-29 04:54:00.0000001 +05:30",
        ],
        [
            "datetimeoffset(0)",
            "instant",
            bytes(0x2b, 0),
            sized(integer(3600, 3), day("2024-01-01"), integer(-480, 2)),
            "2023-12-31 17:00:00 -08:00",
        ],
        [
            "sql_variant",
            "text",
            types.variant,
            variant(0x6c, bytes(38, 4), Buffer.concat([bytes(1), integer(12345678901234567891234n, 16)])),
            "1234567890123456789.1234",
        ],
        [
            "sql_variant",
            "text",
            types.variant,
            variant(0x2a, bytes(7), Buffer.concat([integer(1, 5), day("2024-01-01")])),
            "2024-01-01 00:00:00.0000001",
        ],
        ["sql_variant", "text", types.variant, variant(0x3c, bytes(), money(12345678901234567n)), "1234567890123.4567"],
        ["sql_variant", "text", types.variant, variant(0x7f, bytes(), integer(9007199254740993n, 8)), "9007199254740993"],
        ["sql_variant", "text", types.variant, integer(0, 4), null],
        ["nvarchar(4000)", "text", types.nvarchar, nvarchar("Zoë 😀"), "Zoë 😀"],
        ["nvarchar(4000)", "text", types.nvarchar, nvarchar(""), ""],
        ["varbinary(9)", "binary", bytes(0xa5, 9, 0), Buffer.concat([integer(2, 2), bytes(0, 255)]), bytes(0, 255)],
        [
            "uniqueidentifier",
            "text",
            bytes(0x24, 16),
            sized(Buffer.from("33221100554477668899aabbccddeeff", "hex")),
            "00112233-4455-6677-8899-AABBCCDDEEFF",
        ],
        ["xml", "xml", types.xml, inChunks(Buffer.from("<a/>", "utf16le")), "<a/>"],
        ["geometry", "spatial", types.udt("geometry"), inChunks(point), point],
        ["hierarchyid", "binary", types.udt("hierarchyid"), inChunks(bytes(0x58)), bytes(0x58)],
    ];
    const answer = Buffer.concat([
        say.columns(...cases.map(([name, , described]): [string, Buffer] => [name, described])),
        say.row(...cases.map((case_) => case_[3])),
        say.done({ rows: 1, last: true }),
    ]);
    // The driver reads each packet by itself, so that every value is cut somewhere.
    const session = await open((_batch, { send }) => void send(answer, 3));
    const { told } = await recordRun(session, "all");
    expect(told).toMatchObject([{ rows: [cases.map((case_) => case_[4])], state: "complete" }]);
    expect("columns" in told[0]! && told[0].columns.map(({ type, kind }) => [type, kind])).toEqual(
        cases.map(([type, kind]) => [type, kind]),
    );
    expect(session).toMatchObject({ server: "SQL Server 2022 (16.0.4105.2)", number: "57" });
});

const oneColumn = say.columns(["a", types.nvarchar]);
const oneRow = (value: string) => Buffer.concat([oneColumn, say.row(nvarchar(value))]);

test("results, counts and messages come in the order of the wire, and a mistake shows its place", async () => {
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
            say.done({ rows: 0, last: true }),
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
    ]);
});

test("the session follows its transaction and its database", async () => {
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
        use: Buffer.concat([say.database("shop"), say.message(5701, 10, "Changed database context to 'shop'."), done]),
    };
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
        { severity: "warning", text: "The server has rolled the transaction back: the 3 rows that it had changed are as before." },
    ]);
    expect(session.transaction()).toBe("none");
    await run("begin");
    await run("insert");
    expect(await run("rollback")).toEqual([]);
    await run("begin");
    await run("commit");
    expect(session.transaction()).toBe("none");
    expect(await run("use")).toEqual([]);
    expect(session.database()).toBe("shop");
});

test("a full store lets the server rest, and a cancelled batch leaves the session as it was", async () => {
    const many = Buffer.concat([
        oneColumn,
        ...Array<Buffer>(100_000).fill(say.row(nvarchar("a value"))),
        say.done({ rows: 100_000, last: true }),
    ]);
    const session = await open((batch) => (batch === "many" ? many : batch === "wait" ? undefined : done));
    let resting = false;
    let rowsWhileResting = 0;
    const { told } = await recordRun(session, "many", (row) => {
        rowsWhileResting += Number(resting);
        resting ||= row === 1000;
        return row === 1000 ? wait(200).then(() => void (resting = false)) : undefined;
    });
    expect(rowsWhileResting).toBe(0);
    expect("rows" in told[0]! && told[0].rows.length).toBe(100_000);
    for (const text of ["wait", "many"]) {
        const running = recordRun(session, text, (row) => (row === 10 ? new Promise(() => {}) : undefined));
        await wait(100);
        session.cancel();
        expect(await running).toMatchObject({ worked: false });
        expect(await recordRun(session, "select 1")).toEqual({ worked: true, told: [] });
    }
});

test("actual plans come behind the results, and the server is told to stop giving them", async () => {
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
    expect(told).toMatchObject([{ rows: [["1"]] }, { columns: [{ type: "plan", kind: "xml" }], rows: [[plan]] }, { severity: "error" }]);
    expect(batches).toEqual(["SET STATISTICS XML ON", "select 1", "SET STATISTICS XML OFF"]);
});

test("the server proves itself as the connection says, and no password leaves without that", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    ends.push(() => rmSync(folder, { recursive: true }));
    const proof = makeCertificate(folder);
    const authorities = proof.certificate;
    for (const more of [{ tls: "encrypt" }, { authorities }, { authorities, serverName: certifiedName }] as const) {
        const session = await open(() => done, { tls: "verify", ...more }, { proof });
        expect((await recordRun(session, "select 1")).worked).toBe(true);
    }
    await expect(open(() => done, { tls: "verify" }, { proof })).rejects.toThrow("self-signed certificate");
    await expect(open(() => done, { tls: "verify", authorities, serverName: "other.example.test" }, { proof })).rejects.toThrow(
        "other.example.test",
    );
    await expect(open(() => done, { tls: "encrypt" })).rejects.toThrow("The server offers no encryption.");
    const refusal = Buffer.concat([say.message(18_456, 14, "Login failed for user 'sa'."), say.done({ failed: true, last: true })]);
    await expect(open(() => done, {}, { refusal })).rejects.toMatchObject({ message: "Login failed for user 'sa'.", code: "18456" });
});

test("a session that the server ends is lost once, and whoever waits hears of it", async () => {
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
