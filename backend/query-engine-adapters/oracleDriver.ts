// The Oracle driver, configured so that it changes no values. Everything that relies on its internals is here.
import { AsyncLocalStorage } from "node:async_hooks";
import { once } from "node:events";
import type { Duplex } from "node:stream";
import { checkServerIdentity, connect as connectTls } from "node:tls";
import oracledb from "oracledb";
import { BaseBuffer } from "oracledb/lib/impl/datahandlers/buffer.js";
import { OsonDecoder } from "oracledb/lib/impl/datahandlers/oson.js";
import driverSettings from "oracledb/lib/settings.js";
import Protocol from "oracledb/lib/thin/protocol/protocol.js";
import NetworkTransport from "oracledb/lib/thin/sqlnet/ntTcp.js";
import { quotedText } from "../../language/sqlTexts.ts";
import { oracleCodePage } from "../codePages.ts";
import type { Target } from "../connections/savedConnection.ts";
import { ConnectError, connectErrorIn } from "../network/connectError.ts";
import { hostOf, openServer } from "../network/openServer.ts";
import { openStream } from "../network/openStream.ts";
import { tlsOptions } from "../network/tlsOptions.ts";
import type { Cell, ResultColumn, ValueKind } from "../sessions/engineSession.ts";
import { beforeFirstWord } from "./firstWord.ts";
import type { OracleAnswer, OracleFailure, OraclePort, OracleRows, OracleValue } from "./oraclePort.ts";
import {
    daysText,
    ExactNumber,
    jsonText,
    oracleNumberText,
    oracleTimeText,
    yearsText,
    type DaysAndTime,
    type YearsAndMonths,
} from "./oracleValues.ts";
import { singleText } from "./singleText.ts";

/** How long connecting and signing in may take together (s). */
const signInLimit = 45;
/** How many rows the server sends with its answer to the query, before any are requested. */
const firstRows = 200;
const outputLinesAtOnce = 500;
const longestOutputLine = 32_767;
/** For a cursor in a cell. */
const mostInnerRows = 1000;

/**
 * When a package has been recompiled, the server resets all packages of the sessions that used it. That would turn the output off for the
 * rest of the session.
 */
const readLines = `begin dbms_output.get_lines(:lines, :count); if :count < ${outputLinesAtOnce} then dbms_output.enable(null); end if; end;`;

// By default, the driver returns JavaScript dates, without the time zone and anything finer than a millisecond. This returns exact text
// instead.
BaseBuffer.prototype.parseOracleDate = function (bytes, _useLocalTime, useDbTz = false) {
    return oracleTimeText(bytes, useDbTz ? (this.caps?.dbTzOffset ?? this.caps?.dbTzRegion ?? 0) : undefined);
};

// The driver reads numbers in JSON as text, but then rounds them. This keeps the text.
const numbersRead = new WeakMap<OsonDecoder, string>();
const { parseOracleNumber } = BaseBuffer.prototype;
OsonDecoder.prototype.parseOracleNumber = function (bytes) {
    const text = parseOracleNumber.call(this, bytes);
    numbersRead.set(this, text);
    return text;
};
const ofNodes = "_decodeNode";
const decodeNode = OsonDecoder.prototype[ofNodes];
OsonDecoder.prototype[ofNodes] = function () {
    numbersRead.delete(this);
    const value = decodeNode.call(this);
    const text = numbersRead.get(this);
    return typeof value === "number" && text !== undefined ? new ExactNumber(text) : value;
};

/**
 * After these errors the server keeps the session, but the driver would end it: an internal error in a query, and the usual answer of ALTER
 * SYSTEM KILL SESSION when the other session is still rolling back.
 */
const survived = new Map([
    [31, "ORA-00031"],
    [600, "ORA-00600"],
]);
const raising = "_raiseException";
const raise = Protocol.prototype[raising];
Protocol.prototype[raising] = function (answer) {
    const { num, message, pos } = answer.errorInfo;
    const code = survived.get(num);
    if (code !== undefined) {
        throw Object.assign(new Error(message), { code, offset: pos });
    }
    return raise.call(this, answer);
};

/** The sign-in in progress. It makes the driver use our connection to the server instead of opening its own socket. */
interface SignIn {
    target: Target;
    stream?: Duplex;
    /** The original error, since the driver wraps errors in its own words. */
    refusal?: unknown;
}
const signIns = new AsyncLocalStorage<SignIn>();

NetworkTransport.prototype.ntConnect = async function ({ hostname, port }) {
    const signIn = signIns.getStore()!;
    try {
        const { target } = signIn;
        const stream = await (this.originHost ? openStream(hostname, Number(port), target) : openServer(target));
        // The driver would also remove the listeners of the code that opened the connection.
        stream.removeAllListeners = () => stream;
        signIn.stream = stream;
        this.stream = stream;
        this.connected = true;
    } catch (error) {
        signIn.refusal = error;
        throw error;
    }
};

NetworkTransport.prototype.tlsConnect = async function (_context, stream) {
    const signIn = signIns.getStore()!;
    const trust = tlsOptions(signIn.target.connection)!;
    const secured = connectTls({
        ...trust,
        socket: stream,
        checkServerIdentity: (host, certificate) => {
            const problem = trust.checkServerIdentity!(host, certificate);
            // A server may redirect the client to another one, by name.
            return problem && this.originHost ? checkServerIdentity(this.hostName, certificate) : problem;
        },
    });
    try {
        await once(secured, "secureConnect");
    } catch (error) {
        signIn.refusal = error;
        throw error;
    }
    this.stream = secured;
    this.connStream = stream;
};

const kinds: Partial<Record<string, ValueKind>> = {
    NUMBER: "number",
    BINARY_DOUBLE: "number",
    BINARY_FLOAT: "number",
    DATE: "timestamp",
    TIMESTAMP: "timestamp",
    "TIMESTAMP WITH TIME ZONE": "instant",
    "TIMESTAMP WITH LOCAL TIME ZONE": "instant",
    RAW: "binary",
    "LONG RAW": "binary",
    BLOB: "binary",
    BOOLEAN: "boolean",
    JSON: "json",
    XMLTYPE: "xml",
    "MDSYS.SDO_GEOMETRY": "spatial",
};
const sizedTypes = new Set(["VARCHAR2", "NVARCHAR2", "CHAR", "NCHAR", "RAW"]);
/** The server describes a FLOAT as a NUMBER with this scale. */
const floatScale = -127;

type Described = oracledb.Metadata<unknown>;

/** Texts in the database's own character set, which may lack some letters. For NCLOB, the server converts parameters to it first. */
const ownTexts = new Set(["VARCHAR2", "CHAR", "CLOB", "NCLOB", "LONG"]);

function columnOf({ name, dbTypeName = "", precision = 0, scale = 0, byteSize, isJson }: Described, codePage?: string): ResultColumn {
    let type = dbTypeName;
    if (dbTypeName === "NUMBER" && precision > 0 && scale === floatScale) {
        type = `FLOAT(${precision})`;
    } else if (dbTypeName === "NUMBER" && precision > 0) {
        type += scale === 0 ? `(${precision})` : `(${precision},${scale})`;
    } else if (sizedTypes.has(dbTypeName) && byteSize) {
        // National texts are declared in characters, which have two bytes.
        type += `(${dbTypeName.startsWith("N") ? byteSize / 2 : byteSize})`;
    }
    const isSmall = dbTypeName === "NUMBER" && scale === 0 && precision > 0 && precision < 16;
    const kind = isSmall ? "integer" : (kinds[dbTypeName] ?? "text");
    return {
        name,
        type,
        // JSON in a BLOB arrives as bytes.
        kind: isJson && kind === "text" ? "json" : kind,
        ...(codePage !== undefined && ownTexts.has(dbTypeName) && { codePage }),
    };
}

// Long texts and bytes arrive as plain values, since LOB objects would cost a round trip each, and numbers with all their digits. The driver
// ignores a query's own settings for cursors in its cells, so these are for all queries.
for (const type of [oracledb.DB_TYPE_NUMBER, oracledb.DB_TYPE_CLOB, oracledb.DB_TYPE_NCLOB, oracledb.DB_TYPE_VECTOR]) {
    driverSettings.fetchTypeMap.set(type, oracledb.DB_TYPE_VARCHAR);
}
driverSettings.fetchTypeMap.set(oracledb.DB_TYPE_BLOB, oracledb.DB_TYPE_RAW);

/** Properties that the driver's types leave out. */
interface OracleObject {
    fqn: string;
    isCollection: boolean;
    elementType: oracledb.DbType;
    attributes: Record<string, { type: oracledb.DbType }>;
    getValues(): unknown[];
}

/** Formats an object as its constructor call: `MDSYS.SDO_POINT_TYPE(1, 2, NULL)`. */
function objectText(value: OracleObject): string {
    const parts = value.isCollection
        ? value.getValues().map((part) => [part, value.elementType] as const)
        : Object.entries(value.attributes).map(([name, { type }]) => [(value as unknown as Record<string, unknown>)[name], type] as const);
    const texts = parts.map(([part, type]) => {
        if (part === null || part === undefined) {
            return "NULL";
        }
        if (type === oracledb.DB_TYPE_OBJECT) {
            return objectText(part as OracleObject);
        }
        if (part instanceof Uint8Array) {
            return `HEXTORAW('${Buffer.from(part).toString("hex")}')`;
        }
        if (type === oracledb.DB_TYPE_NUMBER) {
            return oracleNumberText(String(part));
        }
        return typeof part === "number" ? String(part) : quotedText("oracle", String(part));
    });
    return `${value.fqn}(${texts.join(", ")})`;
}

function cellOf(value: unknown, { dbType }: Described): Cell {
    if (value === null || value === undefined) {
        return null;
    }
    if (typeof value === "string") {
        return dbType === oracledb.DB_TYPE_NUMBER ? oracleNumberText(value) : value;
    }
    switch (dbType) {
        case oracledb.DB_TYPE_JSON:
            return jsonText(value);
        case oracledb.DB_TYPE_BINARY_FLOAT:
            return singleText(value as number);
        case oracledb.DB_TYPE_INTERVAL_YM:
            return yearsText(value as YearsAndMonths);
        case oracledb.DB_TYPE_INTERVAL_DS:
            return daysText(value as DaysAndTime);
        case oracledb.DB_TYPE_OBJECT:
            return objectText(value as OracleObject);
        case oracledb.DB_TYPE_BFILE: {
            const { dirName, fileName } = (value as { getDirFileName(): { dirName: string; fileName: string } }).getDirFileName();
            return `BFILENAME('${dirName}', '${fileName}')`;
        }
        default:
            return value instanceof Uint8Array ? value : String(value);
    }
}

/** Reads the rows of a cursor in a cell, and whether there are more. */
async function readInnerRows(rows: oracledb.ResultSet<unknown[]>): Promise<{ text: string; hasMore: boolean }> {
    const inner = rowsOf(rows);
    const all = await inner.next(mostInnerRows + 1);
    await inner.close();
    const texts = all
        .slice(0, mostInnerRows)
        .map((row) => row.map((cell) => (cell instanceof Uint8Array ? Buffer.from(cell).toString("hex") : cell)));
    return { text: JSON.stringify(texts), hasMore: all.length > mostInnerRows || inner.innerLimit!() !== undefined };
}

function rowsOf(rows: oracledb.ResultSet<unknown[]>, codePage?: string): OracleRows {
    const described = rows.metaData as Described[];
    const cursors = described.flatMap(({ dbType }, at) => (dbType === oracledb.DB_TYPE_CURSOR ? [at] : []));
    let isCut = false;
    return {
        innerLimit: () => (isCut ? mostInnerRows : undefined),
        columns: described.map((column) => columnOf(column, codePage)),
        async next(count) {
            const given = await rows.getRows(count);
            for (const row of cursors.length > 0 ? given : []) {
                for (const at of cursors.filter((at) => row[at])) {
                    const { text, hasMore } = await readInnerRows(row[at] as oracledb.ResultSet<unknown[]>);
                    row[at] = text;
                    isCut ||= hasMore;
                }
            }
            return given.map((row) => row.map((value, at) => cellOf(value, described[at]!)));
        },
        close: () => rows.close(),
    };
}

/** Whether a text contains characters with a meaning in connect descriptors. */
const hasSyntax = (text: string): boolean => /[()=\\"']/.test(text);

function descriptor({ connection }: Target, by: "SERVICE_NAME" | "SID"): string {
    const { database = "", tls } = connection;
    if (database === "" || hasSyntax(database)) {
        throw new ConnectError(
            "sign-in",
            database ? `"${database}" isn't a valid service name.` : "The service name is missing.",
            "Enter the service name of the database.",
        );
    }
    const limits = `(CONNECT_TIMEOUT=${signInLimit})(TRANSPORT_CONNECT_TIMEOUT=${signInLimit})`;
    // The stream to the server is opened by our own code, so the driver must not resolve a host name.
    const address = `(ADDRESS=(PROTOCOL=${tls === "off" ? "TCP" : "TCPS"})(HOST=127.0.0.1)(PORT=1521))`;
    return `(DESCRIPTION=${limits}${address}(CONNECT_DATA=(${by}=${database})))`;
}

/** These variables would override the connection's settings. */
function forgetEnvironment(): void {
    for (const name of ["ORA_SDTZ", "ORA_EDITION", "ORA_DEBUG_JDWP", "TNS_ADMIN"]) {
        delete process.env[name];
    }
}

/** Accounts such as SYS have to sign in with a privilege after the name: "sys as sysdba". */
function userOf({ connection: { user = "" } }: Target): { user: string; privilege?: number } {
    const [, name = user, right] = /^(.*?)\s+as\s+(sysdba|sysoper)$/i.exec(user) ?? [];
    return { user: name, ...(right && { privilege: right.toLowerCase() === "sysdba" ? oracledb.SYSDBA : oracledb.SYSOPER }) };
}

/** In bytes. The server allows four times as many for its own character set, and a CHAR can have 2000. */
const longestFixed = 500;

/** Describes the parameters of a statement that runs for many rows. */
const bindingsOf = (rows: readonly OracleValue[][], textType: oracledb.DbType): oracledb.BindDefinition[] =>
    (rows[0] ?? []).map((_, at) => {
        const values = rows.flatMap((row) => row[at] ?? []);
        const [first] = values;
        if (typeof first === "number" || typeof first === "bigint") {
            return { type: oracledb.DB_TYPE_NUMBER };
        }
        // A longer value would make all rows fail.
        const maxSize = values.reduce<number>((most, value) => Math.max(most, Buffer.byteLength(value as string | Uint8Array)), 1);
        const type = first instanceof Uint8Array ? oracledb.DB_TYPE_RAW : maxSize > longestFixed ? oracledb.DB_TYPE_VARCHAR : textType;
        return { type, maxSize };
    });

const refusedRows = (errors: unknown): { row: number; failure: OracleFailure }[] =>
    ((errors ?? []) as (Error & { offset: number })[]).map((failure) => {
        // Unlike other errors, these have their code only in the message.
        const [code] = /^ORA-\d+/.exec(failure.message) ?? [];
        return { row: failure.offset, failure: Object.assign(failure, { code }) };
    });

const isUnknown = ({ code }: OracleFailure): boolean => code === "NJS-518" || code === "NJS-519";

/** The driver would send a block that begins with a label as SQL. */
const labelled = new RegExp(`${beforeFirstWord}<<`);

export async function connectOracle(target: Target): Promise<{ port: OraclePort; stream: Duplex }> {
    forgetEnvironment();
    const signIn: SignIn = { target };
    const options = {
        ...userOf(target),
        password: target.secrets.password ?? "",
        // The columns of a statement may change between two runs of the same text.
        stmtCacheSize: 0,
        program: "Pelquin",
    };
    const connect = (by: "SERVICE_NAME" | "SID"): Promise<oracledb.Connection> =>
        signIns.run(signIn, () => oracledb.getConnection({ ...options, connectString: descriptor(target, by) }));
    const connection = await connect("SERVICE_NAME")
        .catch((error: OracleFailure) => {
            // Many people only know the SID. A database may have no service with that name.
            const bySid = isUnknown(error) ? connect("SID") : Promise.reject(error);
            return bySid.catch((other: OracleFailure) => Promise.reject(isUnknown(other) ? error : other));
        })
        .catch((error: unknown) => {
            signIn.stream?.destroy();
            const problem = (signIn.refusal ?? connectErrorIn(signIn.stream?.errored) ?? error) as Error;
            problem.message = problem.message
                .replace(/ \(CONNECTION_ID=\S*?\)/, "")
                .replace("host 127.0.0.1 port 1521", hostOf(target.connection).host);
            throw problem;
        });
    // The login may not have the right to use DBMS_OUTPUT.
    const hasOutput = await connection.execute("begin dbms_output.enable(null); end;").then(
        () => true,
        () => false,
    );
    const { rows } = await connection.execute<string[]>(
        "select sys_context('USERENV', 'SID'), sys_context('USERENV', 'CURRENT_SCHEMA'), sys_context('USERENV', 'LANGUAGE') from dual",
    );
    const [number = "", initialSchema, language = ""] = rows?.[0] ?? [];
    const codePage = oracleCodePage(language.replace(/^.*\./, ""));
    const port: OraclePort = {
        version: connection.oracleServerVersionString,
        number,
        ...(codePage !== undefined && { codePage }),
        async execute(text, parameters = []): Promise<OracleAnswer> {
            // From a list, the driver takes the values in the order of the places in the text, whatever their numbers.
            const byNumber = Object.fromEntries(parameters.map((value, at) => [String(at + 1), value]));
            const sent = labelled.test(text) ? `begin ${text}\nend;` : text;
            const answer = await connection.execute<unknown[]>(sent, parameters.length > 0 ? byNumber : [], {
                resultSet: true,
                prefetchRows: firstRows,
            });
            const implicit = (answer.implicitResults ?? []) as unknown as oracledb.ResultSet<unknown[]>[];
            return {
                results: [answer.resultSet ?? [], implicit].flat().map((rows) => rowsOf(rows, codePage)),
                changed: answer.rowsAffected ?? 0,
                isFaulty: answer.warning !== undefined,
            };
        },
        async executeMany(text, rows) {
            const { batchErrors } = await connection.executeMany(text, rows as unknown[][], {
                bindDefs: bindingsOf(rows, oracledb.DB_TYPE_VARCHAR),
                batchErrors: true,
            });
            return refusedRows(batchErrors);
        },
        async changeRows(text, rows) {
            const { batchErrors, dmlRowCounts = [] } = await connection.executeMany(text, rows as unknown[][], {
                // Like a literal, such a value equals a CHAR without its trailing spaces.
                bindDefs: bindingsOf(rows, oracledb.DB_TYPE_CHAR),
                batchErrors: true,
                dmlRowCounts: true,
            });
            const [refused] = refusedRows(batchErrors);
            if (refused) {
                throw Object.assign(refused.failure, { row: refused.row });
            }
            return dmlRowCounts;
        },
        async readOutput() {
            const lines: string[] = [];
            for (let count = hasOutput ? outputLinesAtOnce : 0; count === outputLinesAtOnce;) {
                const { outBinds } = await connection.execute<{ lines: (string | null)[]; count: number }>(readLines, {
                    lines: {
                        dir: oracledb.BIND_OUT,
                        type: oracledb.STRING,
                        maxSize: longestOutputLine,
                        maxArraySize: outputLinesAtOnce,
                    },
                    count: { dir: oracledb.BIND_INOUT, type: oracledb.NUMBER, val: outputLinesAtOnce },
                });
                count = outBinds!.count;
                lines.push(...outBinds!.lines.slice(0, count).map((line) => line ?? ""));
            }
            return lines;
        },
        inTransaction: () => connection.transactionInProgress === true,
        // The server reports the schema when a statement has changed it.
        schema: () => connection.currentSchema || initialSchema,
        ping: () => connection.ping(),
        interrupt: () => connection.break(),
        close: () => connection.close(),
    };
    return { port, stream: signIn.stream! };
}
