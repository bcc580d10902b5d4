import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, type AddressInfo, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createServer as createTlsServer } from "node:tls";
import { GrowableBuffer } from "oracledb/lib/impl/datahandlers/buffer.js";
import { OsonDecoder } from "oracledb/lib/impl/datahandlers/oson.js";
import ResultSetImpl from "oracledb/lib/impl/resultset.js";
import Protocol from "oracledb/lib/thin/protocol/protocol.js";
import oracledb from "oracledb";
import { afterAll, expect, test, vi } from "vitest";
import { certifiedName, hasOpenssl, makeCertificate } from "../../tools/certificate.ts";
import { recordRun } from "../../tools/recordRun.ts";
import { hasLetters } from "../codePages.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { openSession } from "../sessions/openEngineSession.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { Lifeline } from "./lifeline.ts";
import { connectOracle } from "./oracleDriver.ts";
import { oracleError } from "./oracleMessages.ts";
import type { OracleAnswer, OracleFailure, OraclePort, OracleRows } from "./oraclePort.ts";
import { withByteParameters } from "./oracleParameters.ts";
import { createOracleSession, type OracleSession } from "./oracleSession.ts";
import { daysText, jsonText, oracleNumberText, yearsText } from "./oracleValues.ts";

const ends: (() => unknown)[] = [];
afterAll(() => ends.forEach((end) => end()));

/** Creates the driver's buffer for bytes received from a server. */
function received(...bytes: number[]): GrowableBuffer {
    const buffer = new GrowableBuffer();
    buffer.writeBytesWithLength(Buffer.from(bytes));
    buffer.size = buffer.pos;
    buffer.pos = 0;
    return buffer;
}

test("the driver reads each value exactly as the server has it", () => {
    const day = [120, 124, 2, 29];
    const nanoseconds = [0x07, 0x5b, 0xcd, 0x15];
    const times: [bytes: number[], text: string][] = [
        [[...day, 24, 60, 60], "2024-02-29 23:59:59"],
        [[53, 88, 1, 1, 1, 1, 1], "-4712-01-01 00:00:00"],
        [[100, 101, 1, 1, 1, 1, 1], "0001-01-01 00:00:00"],
        [[...day, 24, 60, 60, ...nanoseconds], "2024-02-29 23:59:59.123456789"],
        [[...day, 24, 60, 60, 0x1d, 0xcd, 0x65, 0x00], "2024-02-29 23:59:59.5"],
        [[...day, 24, 1, 31, ...nanoseconds, 25, 90], "2024-03-01 04:30:30.123456789 +05:30"],
        [[...day, 1, 1, 1, 0, 0, 0, 0, 12, 60], "2024-02-28 16:00:00 -08:00"],
        // This time zone is a region.
        [[...day, 24, 1, 31, 0, 0, 0, 0, 0x81, 0x9c], "2024-02-29 23:00:30 +00:00"],
    ];
    for (const [bytes, text] of times) {
        expect(received(...bytes).readOracleDate(false)).toBe(text);
    }
    const inDatabaseZone = received(...day, 24, 60, 60);
    inDatabaseZone.caps = { dbTzOffset: null, dbTzRegion: "Europe/Berlin" };
    expect(inDatabaseZone.readOracleDate(false, true)).toBe("2024-02-29 23:59:59 Europe/Berlin");

    const largest = [0xca, 19, 45, 68, 45, 8, 38, 10, 56, 17, 16];
    const numbers: [bytes: number[], text: string][] = [
        [largest, "18446744073709551615"],
        [[0xc0, 51], "0.5"],
        [[0x3f, 51, 102], "-0.5"],
        [[0xd4, ...Array<number>(19).fill(100), 2], `${"99".repeat(19)}01`],
    ];
    for (const [bytes, text] of numbers) {
        expect(oracleNumberText(received(...bytes).readOracleNumber())).toBe(text);
    }
    // A JSON number: a header, then a node with the length of the number and its bytes.
    const json = Buffer.from([0xff, 0x4a, 0x5a, 1, 0, 0x10, 0, 13, 0x34, largest.length, ...largest]);
    expect(jsonText(new OsonDecoder(json).decode())).toBe("18446744073709551615");
    expect(jsonText({ a: [1.5, null, "it's \"\n"], b: {} })).toBe('{"a":[1.5,null,"it\'s \\"\\n"],"b":{}}');
    expect(yearsText({ years: -2, months: -3 })).toBe("-02-03");
    expect(daysText({ days: 11, hours: 10, minutes: 9, seconds: 8, fseconds: 555_000_000 })).toBe("+11 10:09:08.555");
});

test("the driver also returns exact values from cursors in cells, for which it forgets the options of the query", () => {
    const cursor = new ResultSetImpl();
    const types = [oracledb.DB_TYPE_NUMBER, oracledb.DB_TYPE_CLOB, oracledb.DB_TYPE_BLOB];
    cursor["_setup"](
        { connection: {} },
        types.map((dbType) => ({ name: "A", dbType })),
    );
    const { DB_TYPE_VARCHAR, DB_TYPE_LONG, DB_TYPE_LONG_RAW } = oracledb;
    expect(cursor.metaData.map(({ fetchType }) => fetchType)).toEqual([DB_TYPE_VARCHAR, DB_TYPE_LONG, DB_TYPE_LONG_RAW]);
});

test("the driver only ends the session after an error that ended it on the server", () => {
    let ended = 0;
    const driver = Object.assign(Object.create(Protocol.prototype) as Protocol, { nsi: { disconnect: () => ended++ } });
    const told = (num: number, message: string): unknown => {
        try {
            return driver["_raiseException"]({ errorInfo: { num, message, pos: 0 } });
        } catch (error) {
            return oracleError(error as OracleFailure, "");
        }
    };
    expect(told(31, "ORA-00031: session marked for kill")).toMatchObject({ code: "ORA-00031" });
    expect(told(942, "ORA-00942: table or view does not exist")).toMatchObject({ code: "ORA-00942" });
    expect(ended).toBe(0);
    expect(told(28, "ORA-00028: your session has been killed")).toMatchObject({ code: "NJS-500", text: "your session has been killed" });
    expect(ended).toBe(1);
});

const rowsOf = (...rows: Cell[][]): OracleRows => ({
    columns: [{ name: "A", type: "NUMBER", kind: "number" }],
    next: async (count) => rows.splice(0, count),
    close: async () => {},
});

const failure = (code: string, message: string, offset = 0): OracleFailure =>
    Object.assign(new Error(`${code}: ${message}`), { code, offset });

/** Creates a session with the given answers of the server. */
function sessionOf(
    answers: (text: string, parameters?: unknown[]) => Partial<OracleAnswer>,
    port: Partial<OraclePort> = {},
    onLost = (why: string): void => expect.fail(why),
) {
    return createOracleSession(
        {
            version: "19.21.0.0.0",
            number: "41",
            execute: async (text, parameters) => ({ results: [], changed: 0, isFaulty: false, ...answers(text, parameters) }),
            executeMany: async () => [],
            changeRows: async () => [],
            readOutput: async () => [],
            inTransaction: () => false,
            schema: () => "HR",
            ping: async () => {},
            interrupt: async () => {},
            close: async () => {},
            ...port,
        },
        new Lifeline(onLost),
    );
}

test("a session that the server ended while it was idle says why", async () => {
    const ended = failure("NJS-500", "connection to the Oracle Database was broken\nORA-02396: exceeded maximum idle time");
    const lost: string[] = [];
    const session = sessionOf(
        () => ({}),
        { ping: () => Promise.reject(ended) },
        (why) => lost.push(why),
    );
    await expect(session.ping()).rejects.toBe(ended);
    expect(lost).toEqual(["The server ended the session: exceeded maximum idle time."]);
});

test("a session starts in the chosen schema, and says so if there is none of that name", async () => {
    const target = { connection: { id: "a", engine: "oracle", name: "A", user: "hr", database: "SHOP" }, secrets: {} } as const;
    const run: string[] = [];
    let closed = 0;
    const open = async (): Promise<OracleSession> =>
        sessionOf(
            (text) => {
                run.push(text);
                if (!text.endsWith('"APP"')) {
                    throw failure("ORA-01435", "user does not exist");
                }
                return {};
            },
            { close: async () => void closed++ },
        );
    await openSession(open, inDatabase(target, "APP"), () => {});
    await openSession(open, target, () => {});
    expect([run, closed]).toEqual([['alter session set current_schema = "APP"'], 0]);
    await expect(openSession(open, inDatabase(target, 'O"'), () => {})).rejects.toThrow('The server has no schema "O"".');
    expect([run[1], closed]).toEqual(['alter session set current_schema = "O"""', 1]);
});

test("results, output and errors arrive in order, and errors have a position", async () => {
    const program = "create or replace /* it pays */ procedure hr.pay is\nbegin\n  nope;\nend;";
    const trigger = "create trigger hr.pay before insert on t\nfor each row\nbegin\n  nope;\nend;";
    const session = sessionOf(
        (text, parameters) => {
            switch (text) {
                case "begin many; end;":
                    return { results: [{ ...rowsOf(["1"], ["2"]), innerLimit: () => 1000 }, rowsOf()] };
                case "delete from t":
                    return {};
                case program:
                case trigger:
                case "alter package hr.pay compile":
                    return { isFaulty: true };
                default:
                    if (text.includes("all_errors")) {
                        const type = String(parameters![2]);
                        expect(parameters).toEqual(["HR", "PAY", type]);
                        const line = { PROCEDURE: "3", TRIGGER: "2", "PACKAGE%": "7" }[type]!;
                        return { results: [rowsOf([line, "3", "ERROR", "PLS-00201: identifier 'NOPE' must be declared", "PACKAGE BODY"])] };
                    }
                    if (text.includes("other")) {
                        throw failure("ORA-06550", "Zeile 2, Spalte 3:\nPLS-00201: Bezeichner 'OTHER' muss deklariert werden");
                    }
                    throw text.startsWith("begin")
                        ? failure(
                              "ORA-06550",
                              "line 2, column 3:\nPLS-00201: identifier 'NOPE' must be declared\nORA-06550: line 2, column 3:\nPL/SQL: Statement ignored",
                          )
                        : failure("ORA-00942", "table or view does not exist\nHelp: https://docs.oracle.com/error-help/db/ora-00942/", 22);
            }
        },
        { readOutput: async () => ["printed", "twice"] },
    );
    const output = { severity: "info", text: "printed\ntwice" };
    expect(await recordRun(session, "begin many; end;")).toMatchObject({
        worked: true,
        told: [
            { rows: [["1"], ["2"]], state: "complete" },
            { severity: "warning", text: expect.stringContaining("more than 1000 rows") as string },
            { rows: [], state: "complete" },
            output,
        ],
    });
    expect((await recordRun(session, "delete from t")).told).toEqual([{ changed: 0 }, output]);
    const marked = async (text: string, at: number): Promise<unknown[]> => {
        const message = (await recordRun(session, text)).told[at]!;
        const { from, to } = ("place" in message && message.place) || {};
        return "text" in message ? [message.code, message.text, text.slice(from, to)] : [];
    };
    // Reading the output after a plain query would hide its plan from DBMS_XPLAN.DISPLAY_CURSOR.
    expect(await marked("select 'Zoë' from hr.nowhere", 0)).toEqual(["ORA-00942", "table or view does not exist", "nowhere"]);
    expect((await recordRun(session, "select count(*), max(hr.print(1)) from hr.nowhere")).told[0]).toEqual(output);
    expect(await marked("begin\n  nope;\nend;", 1)).toEqual(["ORA-06550", "PLS-00201: identifier 'NOPE' must be declared", "nope"]);
    expect(await marked("begin\n  other;\nend;", 1)).toEqual([
        "ORA-06550",
        "PLS-00201: Bezeichner 'OTHER' muss deklariert werden",
        "other",
    ]);
    expect(await marked(program, 0)).toEqual([undefined, "PLS-00201: identifier 'NOPE' must be declared", "nope"]);
    expect(await marked(trigger, 0)).toEqual([undefined, "PLS-00201: identifier 'NOPE' must be declared", "nope"]);
    expect((await recordRun(session, "alter package hr.pay compile")).told[0]).toMatchObject({
        text: "Line 7 of the package body: PLS-00201: identifier 'NOPE' must be declared",
    });
});

test("reading pauses while rows can't be stored, and a cancel ends it", async () => {
    let asked = 0;
    const endless: OracleRows = {
        ...rowsOf(),
        next: async (count) => {
            asked++;
            return Array.from({ length: count }, () => ["1"]);
        },
    };
    let lateStops = 0;
    const session = sessionOf(() => ({ results: [endless] }), {
        interrupt: async () => {
            lateStops++;
        },
        readOutput: async () => {
            if (lateStops > 0) {
                lateStops--;
                throw failure("ORA-01013", "user requested cancel of current operation");
            }
            return ["printed"];
        },
    });
    let free: (() => void) | undefined;
    const running = recordRun(session, "select 1 from t", (row) =>
        row === 200
            ? new Promise<void>((resolve) => {
                  free = resolve;
              })
            : undefined,
    );
    await new Promise(setImmediate);
    expect(asked).toBe(1);
    session.cancel();
    free!();
    expect(await running).toMatchObject({ worked: false, told: [{ state: "cut off" }, { text: "printed" }] });
});

const update = (values: string, id: number): string => `UPDATE "T 1" SET ${values} WHERE ID = ${id}`;

test("changes of rows are sent with parameters, and together if they differ only in their values", async () => {
    const sent: unknown[] = [];
    const mutating = failure("ORA-04091", "table HR.T is mutating");
    const session = sessionOf(() => ({}), {
        async changeRows(text, rows) {
            sent.push([text, ...rows.map((row) => row.map(String).join("|"))]);
            if (text.startsWith("INSERT") && rows.length > 1) {
                throw mutating;
            }
            if (text.startsWith("DELETE")) {
                throw Object.assign(failure("ORA-02292", "child record found"), { row: 1 });
            }
            return rows.map(() => 1);
        },
    });
    const { counts, failure: refused } = await session.changeEach!([
        update(`A = 'it''s' || chr(13) || '' || chr(10)\n|| 'b', D = timestamp '2027-01-02 03:04:05', N = -1.5, X = NULL`, 1),
        update(`A = 'c', D = timestamp '2027-01-02 03:04:05.25', N = -.25, X = NULL`, 2),
        update("A = HEXTORAW('6162'), B2 = 1.234567890123456789, C = 1.5E-7", 3),
        "INSERT INTO T VALUES (1)",
        "INSERT INTO T VALUES (2)",
        "DELETE FROM T WHERE ID = 1",
        "DELETE FROM T WHERE ID = 2",
        "DELETE FROM T WHERE ID = 3",
    ]);
    expect(sent).toEqual([
        [
            `UPDATE "T 1" SET A = :1, D = TO_TIMESTAMP(:2, 'YYYY-MM-DD HH24:MI:SS.FF'), N = -:3, X = NULL WHERE ID = :4`,
            "it's\r\nb|2027-01-02 03:04:05.0|1.5|1",
            "c|2027-01-02 03:04:05.25|0.25|2",
        ],
        [`UPDATE "T 1" SET A = :1, B2 = 1.234567890123456789, C = 1.5E-7 WHERE ID = :2`, "ab|3"],
        ["INSERT INTO T VALUES (:1)", "1", "2"],
        ["INSERT INTO T VALUES (:1)", "1"],
        ["INSERT INTO T VALUES (:1)", "2"],
        ["DELETE FROM T WHERE ID = :1", "1", "2", "3"],
    ]);
    const append = { text: "BEGIN DBMS_LOB.APPEND(b, TO_BLOB(HEXTORAW('61'))); a(:1, HEXTORAW('62')); END;", parameters: ["7"] };
    expect(withByteParameters(append)).toEqual({
        text: "BEGIN DBMS_LOB.APPEND(b, TO_BLOB(HEXTORAW(:2))); a(:1, HEXTORAW(:3)); END;",
        parameters: ["7", "61", "62"],
    });
    expect([counts.length, refused?.message]).toEqual([6, "child record found"]);
});

test("rows are inserted one by one if a trigger reads their table", async () => {
    const session = sessionOf(() => ({}), {
        executeMany: async (_, rows) =>
            rows.length > 1
                ? rows.map((_row, row) => ({ row, failure: failure("ORA-04091", "table HR.T is mutating") }))
                : rows.flatMap(([value]) => (value === "2" ? [{ row: 0, failure: failure("ORA-00001", "twice") }] : [])),
    });
    expect(await session.insertRows("insert", [["1"], ["2"], ["3"]])).toMatchObject([{ row: 1, failure: { code: "ORA-00001" } }]);
});

test("files are read in small portions, since the driver keeps each portion in memory", async () => {
    const counts: number[] = [];
    const rows = (type: string, length: number): OracleRows => ({
        ...rowsOf(),
        columns: [{ name: "A", type, kind: "text" }],
        async next(count) {
            counts.push(count);
            return counts.length > 3 ? [] : Array.from({ length: count }, () => ["x".repeat(length)]);
        },
    });
    for (const [type, length, expected] of [
        ["NUMBER", 9, [200, 2000, 2000, 2000]],
        ["CLOB", 9, [10, 100, 200, 200]],
        ["BLOB", 4_000_000, [10, 4, 4, 4]],
    ] as const) {
        counts.length = 0;
        await recordRun(
            sessionOf(() => ({ results: [rows(type, length)] })),
            "select a from t",
        );
        expect(counts).toEqual(expected);
    }
});

const connectTo = (server: Server, more: Partial<SavedConnection> = {}) => {
    const { port } = server.address() as AddressInfo;
    const connection: SavedConnection = {
        id: "o",
        engine: "oracle",
        name: "o",
        host: "127.0.0.1",
        port,
        user: "hr",
        database: "shop",
        tls: "off",
        ...more,
    };
    return connectOracle({ connection, secrets: { password: "secret" } });
};

async function listen(server: Server): Promise<Server> {
    ends.push(() => server.close());
    await new Promise<void>((resolve) => {
        server.listen(0, "127.0.0.1", resolve);
    });
    return server;
}

/** Answers like a listener that doesn't know the service. */
function refuse(socket: Socket): void {
    socket
        .on("error", () => {})
        .once("data", () => {
            const reason = "(DESCRIPTION=(ERR=12514)(ERROR_STACK=(ERROR=(CODE=12514)(EMFI=4))))";
            const packet = Buffer.alloc(12 + reason.length);
            packet.writeUInt16BE(packet.length);
            packet[4] = 4;
            packet.writeUInt16BE(reason.length, 10);
            packet.write(reason, 12);
            socket.end(packet);
        });
}

test("the real driver uses our connection to the server and checks the certificate as required", async ({ skip }) => {
    skip(!hasOpenssl, "openssl is not installed");
    const asked: string[] = [];
    const listener = createServer((socket) => {
        socket.on("data", (data) => asked.push(...(data.toString("latin1").match(/\b(?:SERVICE_NAME|SID)=\w+/g) ?? [])));
        refuse(socket);
    });
    await expect(connectTo(await listen(listener))).rejects.toThrow(
        /Service "shop" is not registered with the listener at 127\.0\.0\.1\.$/,
    );
    expect(asked, "the name may be a SID").toEqual(["SERVICE_NAME=shop", "SID=shop"]);
    await expect(connectTo(await listen(createServer((socket) => socket.destroy())))).rejects.toMatchObject({ code: "NJS-500" });
    const closed = await listen(createServer());
    const { port } = closed.address() as AddressInfo;
    await new Promise((resolve) => {
        closed.close(resolve);
    });
    await expect(connectTo(await listen(createServer()), { port })).rejects.toThrow(`Nothing is listening at 127.0.0.1:${port}.`);
    await expect(connectTo(await listen(createServer()), { database: "x)(HOST=evil" })).rejects.toThrow("isn't a valid service name");

    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    ends.push(() => rmSync(folder, { recursive: true }));
    const { certificate: authorities, key } = makeCertificate(folder);
    const secure = await listen(createTlsServer({ cert: readFileSync(authorities), key: readFileSync(key) }, refuse));
    for (const more of [{ tls: "encrypt" }, { authorities }, { authorities, serverName: certifiedName }] as const) {
        await expect(connectTo(secure, { tls: "verify", ...more })).rejects.toMatchObject({ code: "NJS-518" });
    }
    await expect(connectTo(secure, { tls: "verify" })).rejects.toThrow("self-signed certificate");
    await expect(connectTo(secure, { tls: "verify", authorities, serverName: "other.example.test" })).rejects.toThrow("other.example.test");
});

test("a refused row has the code of its error, which the driver leaves out", async () => {
    const refused = Object.assign(new Error("ORA-00001: unique constraint (HR.PK) violated"), { offset: 2 });
    const driver = { execute: async () => ({}), executeMany: async () => ({ batchErrors: [refused] }) };
    const connecting = vi.spyOn(oracledb, "getConnection").mockImplementation(() => Promise.resolve(driver) as never);
    try {
        const connection = { id: "o", name: "o", engine: "oracle", database: "shop" } as SavedConnection;
        const { port } = await connectOracle({ connection, secrets: {} });
        expect(await port.executeMany("insert into t values (:1)", [["1"]])).toMatchObject([{ row: 2, failure: { code: "ORA-00001" } }]);
    } finally {
        connecting.mockRestore();
    }
});

test.each([
    ["GERMAN_GERMANY.WE8MSWIN1252", "€ “é”", true],
    ["GERMAN_GERMANY.WE8MSWIN1252", "ł", false],
    ["GERMAN_GERMANY.WE8ISO8859P1", "é", true],
    ["GERMAN_GERMANY.WE8ISO8859P1", "€", false],
    ["GERMAN_GERMANY.WE8ISO8859P1", "don\u0092t", true],
    ["GERMAN_GERMANY.WE8ISO8859P15", "€", true],
    ["AMERICAN_AMERICA.US7ASCII", "é", false],
    ["AMERICAN_AMERICA.AL32UTF8", "ł😀", true],
])("columns of a database with %s can store %s: %s", async (language, text, canStore) => {
    const metaData = [{ name: "A", dbType: oracledb.DB_TYPE_VARCHAR, dbTypeName: "VARCHAR2" }];
    const driver = { execute: async () => ({ rows: [["41", "HR", language]], resultSet: { metaData } }) };
    const connecting = vi.spyOn(oracledb, "getConnection").mockImplementation(() => Promise.resolve(driver) as never);
    try {
        const connection = { id: "o", name: "o", engine: "oracle", database: "shop" } as SavedConnection;
        const { port } = await connectOracle({ connection, secrets: {} });
        const { codePage } = (await port.execute("select a from t")).results[0]!.columns[0]!;
        expect(codePage === undefined || hasLetters(codePage, text)).toBe(canStore);
    } finally {
        connecting.mockRestore();
    }
});

test("each parameter gets to the places with its number, in whatever order the text uses them", async () => {
    /** Fills in the parameters as the driver does: those of a list in order, and all others by name. */
    const sent: string[] = [];
    const execute = (text: string, given: string[] | Record<string, string> = []): Promise<object> => {
        let place = 0;
        sent.push(text.replaceAll(/:(\d)/g, (_, number: string) => (Array.isArray(given) ? given[place++] : given[number])!));
        return Promise.resolve({});
    };
    const connecting = vi.spyOn(oracledb, "getConnection").mockImplementation(() => Promise.resolve({ execute }) as never);
    try {
        const connection = { id: "o", name: "o", engine: "oracle", database: "shop" } as SavedConnection;
        const { port } = await connectOracle({ connection, secrets: {} });
        await port.execute("select :2, :1, :2 from dual", ["a", "b"]);
        expect(sent.at(-1)).toBe("select b, a, b from dual");
        await port.execute("-- first\n<<outer>> declare n number; begin null; end;");
        expect(sent.at(-1), "the driver takes a label for SQL").toMatch(/^begin -- first\n<<outer>> declare [^]* end;\nend;$/);
    } finally {
        connecting.mockRestore();
    }
});
