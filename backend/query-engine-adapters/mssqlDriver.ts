// The SQL Server driver, configured so that it changes no values or settings. Everything that relies on its internals is here.
import { isIP } from "node:net";
import type { Socket } from "node:net";
import { Connection, type Request } from "tedious";
import { TYPE } from "tedious/lib/data-type.js";
import type { Metadata } from "tedious/lib/metadata-parser.js";
import type { ColumnMetadata } from "tedious/lib/token/colmetadata-token-parser.js";
import { AttentionTokenHandler, InitialSqlTokenHandler, RequestTokenHandler } from "tedious/lib/token/handler.js";
import * as valueParserModule from "tedious/lib/value-parser.js";
import type { Target } from "../connections/savedConnection.ts";
import { ConnectError } from "../network/connectError.ts";
import { addressOf } from "../network/openServer.ts";
import { openStream } from "../network/openStream.ts";
import { tlsOptions } from "../network/tlsOptions.ts";
import type { MssqlStatementEnd } from "../transaction/mssqlStatementMetadata.ts";
import { checkedName } from "./checkedName.ts";
import type { MssqlNotice } from "./mssqlMessages.ts";
import { exactReaders, fixedSizes } from "./mssqlValues.ts";

/** How long connecting and signing in may take together (ms). */
const signInLimit = 45_000;
/** The packet size in bytes. With TLS, the server allows at most 16,383. */
const packetSize = 8000;

export type MssqlColumn = ColumnMetadata;

/** Properties that the driver's types leave out. */
export type MssqlConnection = Connection & { inTransaction: boolean };

// By default, the driver returns rounded numbers and JavaScript dates. These readers return exact text instead.
const valueParser = (valueParserModule as { default?: typeof valueParserModule }).default ?? valueParserModule;
const readValue = valueParser.readValue;

/** Finds the bytes of a value and their type. Returns undefined for types that the driver reads exactly. */
function locate(
    buffer: Buffer,
    offset: number,
    { type, scale = 0 }: Metadata,
): [type: string, from: number, to: number, scale: number] | undefined {
    if (type.name === "Variant") {
        // The total length, the type, the length of the type's description, and the description, whose last byte is the scale.
        if (buffer.length < offset + 6) {
            return undefined;
        }
        const length = buffer.readUInt32LE(offset);
        const described = buffer[offset + 5]!;
        const inner = TYPE[buffer[offset + 4]!]?.name ?? "";
        const from = offset + 6 + described;
        return length > 0 && inner in exactReaders ? [inner, from, offset + 4 + length, buffer[from - 1] ?? 0] : undefined;
    }
    if (!(type.name in exactReaders)) {
        return undefined;
    }
    const size = fixedSizes[type.name];
    const from = size ? offset : offset + 1;
    return [type.name, from, from + (size ?? buffer[offset] ?? 0), scale];
}

Object.assign(valueParser, {
    readValue: ((buffer, offset, metadata, options) => {
        const [type, from, to, scale] = locate(buffer, offset, metadata) ?? [];
        // The driver's own reader handles NULLs, and waits for bytes that haven't arrived yet.
        return type === undefined || from! >= to! || to! > buffer.length
            ? readValue(buffer, offset, metadata, options)
            : { value: exactReaders[type]!(buffer.subarray(from, to), scale!), offset: to! };
    }) as typeof readValue,
});

const statementEnded = "pelquin:statementEnded";

for (const name of ["onDone", "onDoneInProc"] as const) {
    const pass = RequestTokenHandler.prototype[name] as (token: MssqlStatementEnd) => void;
    RequestTokenHandler.prototype[name] = function (this: RequestTokenHandler, token: MssqlStatementEnd & { sqlError: boolean }) {
        // The server may report the completed statements of a batch only when the next one is cancelled.
        if (!this.request.canceled || !token.sqlError) {
            (this.request as NodeJS.EventEmitter).emit(statementEnded, token);
        }
        pass.call(this, token);
    };
}

const passError = RequestTokenHandler.prototype.onErrorMessage;
/** The driver would copy all earlier errors of a batch with each new one, which takes minutes for 100,000 errors. */
RequestTokenHandler.prototype.onErrorMessage = function (this: RequestTokenHandler, token) {
    this.errors = [];
    passError.call(this, token);
};

// While it stops a statement, the server may still report changes of its transaction. The driver would treat that as a protocol error.
Object.setPrototypeOf(AttentionTokenHandler.prototype, InitialSqlTokenHandler.prototype);

/** Reports the end of each statement of a batch, with its kind, which the driver's own events leave out. */
export const onStatementEnd = (request: Request, listener: (end: MssqlStatementEnd & { sqlError: boolean }) => void): void => {
    (request as NodeJS.EventEmitter).on(statementEnded, listener);
};

/** Refuses to sign in without TLS. The driver would do so if the server, or an attacker in between, claims that TLS isn't supported. */
function insistOnTls(connection: Connection): void {
    const inner = connection as unknown as { sendLogin7Packet: () => void; messageIo: { tlsNegotiationComplete: boolean } };
    const signIn = inner.sendLogin7Packet;
    inner.sendLogin7Packet = () => {
        if (!inner.messageIo.tlsNegotiationComplete) {
            throw new ConnectError(
                "tls",
                "The server doesn't support encryption.",
                "Ask its administrator to set it up, or turn off TLS if the network to the server is safe.",
            );
        }
        signIn.call(connection);
    };
}

/** Accounts with a domain are Windows accounts. */
function authentication({ connection: { user = "" }, secrets: { password = "" } }: Target): object {
    const [domain, name] = user.split("\\");
    return name === undefined
        ? { type: "default", options: { userName: user, password } }
        : { type: "ntlm", options: { domain, userName: name, password } };
}

export interface MssqlConnected {
    connection: MssqlConnection;
    stream: Socket;
    database: () => string | undefined;
}

/** The server's error for a replica that only accepts sessions that announce to read. */
const onlyForReaders = "978";

export async function connectMssql(target: Target): Promise<MssqlConnected> {
    const { readOnly = false, usesReplica = false } = target.connection;
    const announces = readOnly && usesReplica;
    try {
        return await connect(target, announces);
    } catch (error) {
        if (announces || (error as NodeJS.ErrnoException).code !== onlyForReaders) {
            throw error;
        }
        return connect(target, true);
    }
}

async function connect(target: Target, readOnlyIntent: boolean): Promise<MssqlConnected> {
    const { connection: saved } = target;
    const trust = tlsOptions(saved);
    const { host, port } = await addressOf(target);
    let stream: Socket | undefined;
    const connection = new Connection({
        server: host,
        authentication: authentication(target) as never,
        options: {
            port,
            // Azure may redirect the client to another host.
            connector: (async (to: { host: string; port: number } = { host, port }) => {
                stream = (await openStream(to.host, to.port, target)) as Socket;
                return stream;
            }) as () => Promise<Socket>,
            database: saved.database || undefined,
            encrypt: trust !== undefined,
            trustServerCertificate: trust?.rejectUnauthorized === false,
            ...(trust && { cryptoCredentialsDetails: { ca: trust.ca } }),
            ...((saved.serverName || isIP(host)) && { serverName: checkedName(saved) }),
            appName: "Pelquin",
            readOnlyIntent,
            packetSize,
            connectTimeout: signInLimit,
            requestTimeout: 0,
            cancelTimeout: 0,
            maxRetriesOnTransientErrors: 0,
            // Null keeps the login's own settings.
            ...({
                language: null,
                dateFormat: null,
                datefirst: null,
                abortTransactionOnError: null,
            } as object),
        },
    });
    if (trust) {
        insistOnTls(connection);
    }
    let database: string | undefined;
    connection.on("databaseChange", (name) => {
        database = name;
    });
    let refusal: MssqlNotice | undefined;
    connection.on("errorMessage", (notice) => {
        refusal ??= notice as MssqlNotice;
    });
    await new Promise<void>((resolve, reject) => {
        connection.connect((error) => {
            if (error) {
                stream?.destroy();
                reject(refusal ? Object.assign(new Error(refusal.message, { cause: error }), { code: String(refusal.number) }) : error);
            } else {
                resolve();
            }
        });
    });
    return { connection: connection as MssqlConnection, stream: stream!, database: () => database };
}
