// Requests each engine's server to switch to TLS. The drivers can do that too, but they don't provide the server's certificate.
import { Duplex } from "node:stream";
import type { EngineId } from "../../language/engines.ts";
import { readAnswer } from "../network/readAnswer.ts";

/** Returns the stream on which the server now expects TLS, or undefined if it doesn't support TLS. */
export type StartTls = (stream: Duplex) => Promise<Duplex | undefined>;

/** The server's answer was about something other than TLS. The message is in the form of the driver's errors. */
export class RefusedBeforeTls extends Error {}

const startPgsql: StartTls = async (stream) => {
    // The length of the message, and the code that requests TLS.
    stream.write(Buffer.from([0, 0, 0, 8, 4, 210, 22, 47]));
    const answer = await readAnswer(stream, () => 1);
    const said = answer.toString("latin1");
    if (said !== "S" && said !== "N") {
        throw new RefusedBeforeTls(`received invalid response: ${answer.toString("hex")}`);
    }
    return said === "S" ? stream : undefined;
};

const mysqlFlags = { protocol41: 0x200, tls: 0x800, secureConnection: 0x8000 };

const startMysql: StartTls = async (stream) => {
    // Packets start with their length in 3 bytes, the lowest first, and a sequence number.
    const greeting = (await readAnswer(stream, (sofar) => (sofar.length < 4 ? undefined : 4 + sofar.readUIntLE(0, 3)))).subarray(4);
    if (greeting[0] === 255) {
        // An error number, and the reason in words. The server may have too many connections.
        throw new RefusedBeforeTls(`${greeting.readUInt16LE(1)}: ${greeting.toString("utf8", 3).replace(/^#.{5}/, "")}`);
    }
    // The version ends with a zero. The thread id, a part of the challenge and another zero precede the flags.
    const flags = greeting.readUInt16LE(greeting.indexOf(0) + 14);
    if ((flags & mysqlFlags.tls) === 0) {
        return undefined;
    }
    const request = Buffer.alloc(36);
    request.writeUIntLE(32, 0, 3);
    request[3] = 1;
    request.writeUInt32LE(mysqlFlags.protocol41 | mysqlFlags.tls | mysqlFlags.secureConnection, 4);
    request.writeUInt32LE(0xff_ff_ff, 8);
    // utf8mb4
    request[12] = 45;
    stream.write(request);
    return stream;
};

const tdsHeader = 8;
const tdsPacket = 4096;
const preLogin = 0x12;

function tdsPackets(content: Buffer): Buffer {
    const packets: Buffer[] = [];
    for (let from = 0; from < content.length; from += tdsPacket - tdsHeader) {
        const part = content.subarray(from, from + tdsPacket - tdsHeader);
        const isLast = from + part.length === content.length;
        const header = Buffer.from([preLogin, isLast ? 1 : 0, 0, 0, 0, 0, packets.length & 255, 0]);
        header.writeUInt16BE(part.length + tdsHeader, 2);
        packets.push(header, part);
    }
    return Buffer.concat(packets);
}

/** Wraps the TLS handshake in SQL Server's own packets. */
function wrapInTds(stream: Duplex): Duplex {
    let rest = Buffer.alloc(0);
    const wrapped = new Duplex({
        read() {},
        write(bytes: Buffer, _encoding, written) {
            stream.write(tdsPackets(bytes), written);
        },
        destroy(error, destroyed) {
            stream.destroy();
            destroyed(error);
        },
    });
    stream.on("data", (bytes: Buffer) => {
        rest = Buffer.concat([rest, bytes]);
        while (rest.length >= tdsHeader) {
            const length = Math.max(tdsHeader, rest.readUInt16BE(2));
            if (rest.length < length) {
                break;
            }
            wrapped.push(rest.subarray(tdsHeader, length));
            rest = rest.subarray(length);
        }
    });
    stream.on("end", () => wrapped.push(null));
    stream.on("error", (error) => wrapped.destroy(error));
    return wrapped;
}

const noEncryption = 2;

const startMssql: StartTls = async (stream) => {
    // Two options, each with its position and length, followed by their values: the version (none) and the request for encryption.
    const options = Buffer.from([0, 0, 11, 0, 6, 1, 0, 17, 0, 1, 255, 0, 0, 0, 0, 0, 0, 1]);
    stream.write(tdsPackets(options));
    const answer = await readAnswer(stream, (sofar) => (sofar.length < tdsHeader ? undefined : sofar.readUInt16BE(2)));
    const content = answer.subarray(tdsHeader);
    for (let at = 0; at < content.length && content[at] !== 255; at += 5) {
        if (content[at] === 1) {
            return content[content.readUInt16BE(at + 1)] === noEncryption ? undefined : wrapInTds(stream);
        }
    }
    return undefined;
};

export const startTls = {
    pgsql: startPgsql,
    mysql: startMysql,
    mssql: startMssql,
    // Oracle's port for encrypted connections uses TLS from the first byte.
    oracle: async (stream) => stream,
} as const satisfies Record<Exclude<EngineId, "sqlite">, StartTls>;
