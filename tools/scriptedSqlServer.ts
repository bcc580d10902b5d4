// A SQL Server whose answers are written by the test. It speaks the real protocol (TDS 7.4) with the real driver, including TLS.
import { readFileSync } from "node:fs";
import { createServer, type AddressInfo, type Socket } from "node:net";
import { Duplex } from "node:stream";
import { TLSSocket } from "node:tls";

export const bytes = (...values: number[]): Buffer => Buffer.from(values);

/** An integer with this many bytes, the lowest first, in two's complement. */
export function integer(value: bigint | number, size: number): Buffer {
    const all = BigInt.asUintN(size * 8, BigInt(value));
    return Buffer.from(Array.from({ length: size }, (_, at) => Number((all >> BigInt(8 * at)) & 255n)));
}

/** The bytes after their length, which is one byte. */
export const sized = (...parts: Buffer[]): Buffer => {
    const value = Buffer.concat(parts);
    return Buffer.concat([bytes(value.length), value]);
};

/** The format of types without a length limit. */
export const inChunks = (value: Buffer): Buffer =>
    Buffer.concat([integer(value.length, 8), integer(value.length, 4), value, integer(0, 4)]);

const characters = (text: string): Buffer => Buffer.from(text, "utf16le");
/** A text after its number of characters, in one byte or in two. */
const shortText = (text: string): Buffer => Buffer.concat([bytes(text.length), characters(text)]);
const longText = (text: string): Buffer => Buffer.concat([integer(text.length, 2), characters(text)]);

const collation = bytes(9, 4, 0xd0, 0, 0x34);

/** Descriptions of some types, as they come before a column's name. */
export const types = {
    nvarchar: Buffer.concat([bytes(0xe7), integer(8000, 2), collation]),
    int: bytes(0x26, 4),
    xml: bytes(0xf1, 0),
    variant: bytes(0x62, 0x49, 0x1f, 0, 0),
    udt: (name: string): Buffer =>
        Buffer.concat([bytes(0xf0, 0xff, 0xff), shortText("db"), shortText("sys"), shortText(name), longText("assembly")]),
};

export const nvarchar = (text: string | null): Buffer =>
    text === null ? bytes(0xff, 0xff) : Buffer.concat([integer(text.length * 2, 2), characters(text)]);
export const int = (value: number | null): Buffer => (value === null ? bytes(0) : sized(integer(value, 4)));

const token = (kind: number, ...parts: Buffer[]): Buffer => {
    const content = Buffer.concat(parts);
    return Buffer.concat([bytes(kind), integer(content.length, 2), content]);
};

/** The server's numbers for kinds of statements. */
export const statementKinds = { select: 0xc1, insert: 0xc3, update: 0xc5, rollback: 0xd2 };

interface DoneOptions {
    rows?: number;
    kind?: keyof typeof statementKinds;
    /** Whether this is the last statement. */
    last?: boolean;
    failed?: boolean;
}

/** The parts of the server's answers. */
export const say = {
    columns: (...columns: [name: string, type: Buffer][]): Buffer =>
        Buffer.concat([
            bytes(0x81),
            integer(columns.length, 2),
            ...columns.flatMap(([name, type]) => [integer(0, 4), integer(1, 2), type, shortText(name)]),
        ]),
    row: (...values: Buffer[]): Buffer => Buffer.concat([bytes(0xd1), ...values]),
    done: ({ rows, kind = "select", last = false, failed = false }: DoneOptions = {}): Buffer =>
        Buffer.concat([
            bytes(0xfd),
            integer((last ? 0 : 1) | (failed ? 2 : 0) | (rows === undefined ? 0 : 0x10), 2),
            integer(statementKinds[kind], 2),
            integer(rows ?? 0, 8),
        ]),
    /** Messages up to severity 10 aren't errors. */
    message: (number: number, severity: number, text: string, line = 1, procedure = "", state = 1): Buffer =>
        token(
            severity > 10 ? 0xaa : 0xab,
            integer(number, 4),
            bytes(state, severity),
            longText(text),
            shortText("server"),
            shortText(procedure),
            integer(line, 4),
        ),
    database: (name: string): Buffer => token(0xe3, bytes(1), shortText(name), shortText("")),
    transactionBegins: (number: number): Buffer => token(0xe3, bytes(8), sized(integer(number, 8)), bytes(0)),
    transactionEnds: (how: "commit" | "rollback"): Buffer => token(0xe3, bytes(how === "commit" ? 9 : 10), bytes(0), sized(integer(1, 8))),
};

/** A complete answer with text columns. */
export const textRows = (names: string[], ...rows: (string | null)[][]): Buffer =>
    Buffer.concat([
        say.columns(...names.map((name): [string, Buffer] => [name, types.nvarchar])),
        ...rows.map((row) => say.row(...row.map(nvarchar))),
        say.done({ rows: rows.length, last: true }),
    ]);

const attentionDone = Buffer.concat([bytes(0xfd), integer(0x20, 2), integer(0, 2), integer(0, 8)]);
const loginDone = Buffer.concat([
    say.database("master"),
    token(0xad, bytes(1, 0x74, 0, 0, 4), shortText("Microsoft SQL Server"), bytes(16, 0, 0, 0)),
    say.done({ last: true }),
]);

/** The first query of each session: its id, and the server's version and edition. */
const whoAnswers = Buffer.concat([
    say.columns(["", types.int], ["", types.nvarchar], ["", types.nvarchar]),
    say.row(int(57), nvarchar("16.0.4105.2"), nvarchar("3")),
    say.done({ rows: 1, last: true }),
]);

/** Answers the driver's settings and the session's first query, so that scripts needn't. */
function ownAnswer(batch: string): Buffer | undefined {
    if (batch.startsWith("set ansi_nulls")) {
        return say.done({ last: true });
    }
    return batch.startsWith("select @@spid") ? whoAnswers : undefined;
}

const kinds = { batch: 1, procedure: 3, attention: 6, bulk: 7, login: 0x10, preLogin: 0x12 };
/** The place of a byte in a login, and the bit that announces that the session only reads. */
const [typeFlags, announcesReading] = [26, 0x20];
const answerKind = 4;
const headerSize = 8;

function packets(content: Buffer, bytesInPacket = 4088): Buffer {
    const parts: Buffer[] = [];
    let at = 0;
    do {
        const part = content.subarray(at, at + bytesInPacket);
        at += part.length;
        const header = Buffer.alloc(headerSize);
        header[0] = answerKind;
        header[1] = Number(at >= content.length);
        header.writeUInt16BE(part.length + headerSize, 2);
        parts.push(header, part);
    } while (at < content.length);
    return Buffer.concat(parts);
}

/** The version and the encryption (0 off, 1 on, 2 not supported). 255 ends the list of offsets. */
const preLoginAnswer = (encryption: number): Buffer =>
    Buffer.concat([bytes(0, 0, 11, 0, 6), bytes(1, 0, 17, 0, 1), bytes(255), bytes(16, 0, 0, 0, 0, 0), bytes(encryption)]);

/** The rows of a bulk load into columns of integers and of texts without a length limit. */
function bulkRows(content: Buffer): (string | null)[][] {
    let at = 1;
    const take = (size: number): Buffer => content.subarray(at, (at += size));
    const isText = Array.from({ length: take(2).readUInt16LE() }, () => {
        take(6);
        const isText = take(1)[0] === 0xe7;
        take(isText ? 7 : 1);
        take(take(1)[0]! * 2);
        return isText;
    });
    const text = (): string | null => {
        if (take(8).readBigUInt64LE() === 0xffff_ffff_ffff_ffffn) {
            return null;
        }
        let value = "";
        for (let size = take(4).readUInt32LE(); size > 0; size = take(4).readUInt32LE()) {
            value += take(size).toString("utf16le");
        }
        return value;
    };
    const rows: (string | null)[][] = [];
    while (take(1)[0] === 0xd1) {
        rows.push(isText.map((is) => (is ? text() : String(take(take(1)[0]!).readInt32LE()))));
    }
    return rows;
}

/** A connection of one client. */
export interface Conversation {
    send(answer: Buffer, bytesInPacket?: number): void;
    /** The server's number for the transaction of the last batch. */
    transaction: bigint;
    /** What a cancelled batch still reports before it ends. */
    lastWords: Buffer;
    hangUp(): void;
}

/** Returns the answer to a batch. Undefined if the script sends it later, or not at all until the batch is cancelled. */
export type Script = (batch: string, conversation: Conversation) => Buffer | undefined;

export interface ScriptedSqlServer {
    port: number;
    end(): void;
}

interface ServerOptions {
    /** Receives the rows of a bulk load, which always succeeds. */
    onBulkRows?: (rows: (string | null)[][]) => void;
    /** The files with the certificate and its key. Without them, the server reports that it has no TLS. */
    proof?: { certificate: string; key: string };
    /** Returns the answer to logins that are refused. `onlyReads` is what the client announces. */
    refuses?: (onlyReads: boolean) => Buffer | undefined;
}

/** During the handshake, TLS is sent inside packets; after it, packets are sent inside TLS. */
function secure(
    socket: Socket,
    { certificate, key }: { certificate: string; key: string },
): { secured: TLSSocket; take: (data: Buffer) => void } {
    let isInPackets = true;
    const inside = new Duplex({
        read() {},
        write(data: Buffer, _encoding, written) {
            socket.write(isInPackets ? packets(data) : data);
            written();
        },
    });
    const secured = new TLSSocket(inside, { isServer: true, cert: readFileSync(certificate), key: readFileSync(key) });
    secured.on("error", () => {});
    return {
        secured,
        take(data) {
            isInPackets &&= data[0] === kinds.preLogin;
            inside.push(isInPackets ? data.subarray(headerSize) : data);
        },
    };
}

export async function startScriptedSqlServer(
    script: Script,
    { proof, refuses, onBulkRows }: ServerOptions = {},
): Promise<ScriptedSqlServer> {
    const sockets = new Set<Socket>();
    const server = createServer((socket) => {
        sockets.add(socket);
        socket.on("error", () => {}).on("close", () => sockets.delete(socket));
        let wire: Duplex = socket;
        let received = Buffer.alloc(0);
        let message: Buffer[] = [];
        let isAnswered = true;
        const conversation: Conversation = {
            transaction: 0n,
            lastWords: Buffer.alloc(0),
            send(answer, bytesInPacket) {
                isAnswered = true;
                wire.write(packets(answer, bytesInPacket));
            },
            hangUp: () => socket.destroy(),
        };
        const answer = (kind: number, content: Buffer): void => {
            switch (kind) {
                case kinds.preLogin:
                    conversation.send(preLoginAnswer(proof ? 1 : 2));
                    if (proof) {
                        const { secured, take } = secure(socket, proof);
                        socket.off("data", read).on("data", take);
                        wire = secured.on("data", read);
                    }
                    break;
                case kinds.login:
                    conversation.send(refuses?.((content[typeFlags]! & announcesReading) > 0) ?? loginDone);
                    break;
                case kinds.attention:
                    if (!isAnswered) {
                        conversation.send(Buffer.concat([conversation.lastWords, say.done({ last: true, failed: true })]));
                    }
                    conversation.send(attentionDone);
                    break;
                case kinds.bulk: {
                    const rows = bulkRows(content);
                    onBulkRows?.(rows);
                    conversation.send(say.done({ rows: rows.length, kind: "insert", last: true }));
                    break;
                }
                default: {
                    // The headers come first: their length, then 10 bytes before the transaction's number.
                    conversation.transaction = content.readBigUInt64LE(10);
                    const text = content.subarray(content.readUInt32LE(0)).toString("utf16le");
                    isAnswered = false;
                    const given = ownAnswer(text) ?? script(text, conversation);
                    if (given) {
                        conversation.send(given);
                    }
                }
            }
        };
        const read = (data: Buffer): void => {
            received = Buffer.concat([received, data]);
            while (received.length >= headerSize && received.length >= received.readUInt16BE(2)) {
                const [kind = 0, isLast = 0] = received;
                const size = received.readUInt16BE(2);
                message.push(received.subarray(headerSize, size));
                received = received.subarray(size);
                if (isLast & 1) {
                    const content = Buffer.concat(message);
                    message = [];
                    answer(kind, content);
                }
            }
        };
        socket.on("data", read);
    });
    await new Promise<void>((resolve) => {
        server.listen(0, "127.0.0.1", resolve);
    });
    // A test run can end even if a test forgets to end the server.
    server.unref();
    return {
        port: (server.address() as AddressInfo).port,
        end() {
            server.close();
            sockets.forEach((socket) => socket.destroy());
        },
    };
}
