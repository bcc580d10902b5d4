// The client of MySQL and MariaDB, set so that it changes no value, and the one place that relies on its inner workings.
import { readFileSync } from "node:fs";
import { isIP } from "node:net";
import type { Duplex } from "node:stream";
import { createConnection, type Connection, type Query } from "mysql2";
import { engines } from "../../language/engines.ts";
import type { Target } from "../connections/savedConnection.ts";
import { openStream } from "../network/openStream.ts";

/** How long the server may take to greet and to let the user in, in milliseconds. */
const signInLimit = 20_000;

interface Packet {
    isEOF(): boolean;
    eofWarningCount(): number;
}

type Execute = (packet: Packet | undefined, connection: unknown) => boolean;

/**
 * Calls `ended` when all rows of a result have come, with the number of warnings that the server counted. The driver
 * itself tells neither.
 */
export function watchEndOfResults(query: Query, ended: (warnings: number) => void): void {
    const inner = query as unknown as { execute: Execute };
    const execute = inner.execute;
    let namesEnded = false;
    inner.execute = function (packet, connection) {
        const end = packet?.isEOF() ?? false;
        const done = execute.call(this, packet, connection);
        // One such packet follows the columns' names, another the rows.
        if (end && namesEnded) {
            ended(packet!.eofWarningCount());
        }
        namesEnded = end ? !namesEnded : namesEnded;
        return done;
    };
}

export async function connectMysql(target: Target): Promise<{ client: Connection; stream: Duplex }> {
    const { connection, secrets } = target;
    const { host = "localhost", port = engines.mysql.port, authorities, serverName = host } = connection;
    const tls = host.startsWith("/") ? "off" : (connection.tls ?? "verify");
    const stream = await openStream(host, port, target);
    const client = createConnection({
        stream,
        // With a stream of its own the driver only compares this with the certificate. It would not do so with an address
        // of digits, unless a full stop ends it as it may end any name.
        host: isIP(serverName) ? `${serverName}.` : serverName,
        user: connection.user ?? "",
        password: secrets.password ?? "",
        ...(connection.database && { database: connection.database }),
        ...(tls === "off"
            ? { allowPublicKeyRetrieval: true }
            : {
                  ssl: {
                      rejectUnauthorized: tls === "verify",
                      verifyIdentity: tls === "verify",
                      ...(authorities && { ca: readFileSync(authorities, "utf8") }),
                  },
              }),
        connectTimeout: signInLimit,
        charset: "utf8mb4",
        // The server can't ask for this machine's files, and counts the rows that changed, not those that were found.
        flags: ["-LOCAL_FILES", "-FOUND_ROWS"],
        connectAttributes: { program_name: "Pelquin" },
        typeCast: false,
        rowsAsArray: true,
        disableEval: true,
        trace: false,
    });
    try {
        await new Promise<void>((resolve, reject) => {
            client.connect((error) => (error ? reject(error) : resolve()));
        });
    } catch (error) {
        stream.destroy();
        throw error;
    }
    return { client, stream };
}
