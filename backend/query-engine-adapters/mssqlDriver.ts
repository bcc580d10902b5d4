// SQL Server's client, set so that it changes no value and no setting, and the one place that relies on its inner workings.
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

/** How long the way to the server and the sign-in may take together, in milliseconds. */
const signInLimit = 45_000;
/** Bytes that travel together; the server allows no more than 16,383 under TLS. */
const packetSize = 8000;

export type MssqlColumn = ColumnMetadata;

/** What the driver has beyond its types. */
export type MssqlConnection = Connection & { inTransaction: boolean };

// Numbers, dates and times come as rounded numbers and dates of JavaScript unless their text is made here.
const valueParser = (valueParserModule as { default?: typeof valueParserModule }).default ?? valueParserModule;
const readValue = valueParser.readValue;

/** Where a value's bytes are, and what they are. Nothing for those that the driver reads exactly. */
function locate(
    buffer: Buffer,
    offset: number,
    { type, scale = 0 }: Metadata,
): [type: string, from: number, to: number, scale: number] | undefined {
    if (type.name === "Variant") {
        // The length of all, the type, the length of what describes the type, and that: its last byte is the scale.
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
        // The driver's own reader gives the NULLs, and waits for bytes that haven't come.
        return type === undefined || from! >= to! || to! > buffer.length
            ? readValue(buffer, offset, metadata, options)
            : { value: exactReaders[type]!(buffer.subarray(from, to), scale!), offset: to! };
    }) as typeof readValue,
});

const statementEnded = "pelquin:statementEnded";

for (const name of ["onDone", "onDoneInProc"] as const) {
    const pass = RequestTokenHandler.prototype[name] as (token: MssqlStatementEnd) => void;
    RequestTokenHandler.prototype[name] = function (this: RequestTokenHandler, token: MssqlStatementEnd) {
        if (!this.request.canceled) {
            (this.request as NodeJS.EventEmitter).emit(statementEnded, token);
        }
        pass.call(this, token);
    };
}

// What the server may still say of its transaction while it stops a statement, the driver would take for a broken protocol.
Object.setPrototypeOf(AttentionTokenHandler.prototype, InitialSqlTokenHandler.prototype);

/** Tells the end of each statement of a batch; the driver's own events leave out its kind. */
export const onStatementEnd = (request: Request, listener: (end: MssqlStatementEnd & { sqlError: boolean }) => void): void => {
    (request as NodeJS.EventEmitter).on(statementEnded, listener);
};

/** The driver signs in without TLS when the server, or whoever sits between, says that it has none. */
function insistOnTls(connection: Connection): void {
    const inner = connection as unknown as { sendLogin7Packet: () => void; messageIo: { tlsNegotiationComplete: boolean } };
    const signIn = inner.sendLogin7Packet;
    inner.sendLogin7Packet = () => {
        if (!inner.messageIo.tlsNegotiationComplete) {
            throw new ConnectError(
                "tls",
                "The server offers no encryption.",
                "Ask its administrator for it, or switch TLS off if the network to the server is safe.",
            );
        }
        signIn.call(connection);
    };
}

/** Windows accounts are written with their domain. */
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

export async function connectMssql(target: Target): Promise<MssqlConnected> {
    const { connection: saved } = target;
    const trust = tlsOptions(saved);
    const { host, port } = await addressOf(target);
    let stream: Socket | undefined;
    const connection = new Connection({
        server: host,
        authentication: authentication(target) as never,
        options: {
            port,
            // Azure may send on to another host.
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
            readOnlyIntent: saved.readOnly ?? false,
            packetSize,
            connectTimeout: signInLimit,
            requestTimeout: 0,
            cancelTimeout: 0,
            maxRetriesOnTransientErrors: 0,
            // The login's own settings hold.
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
