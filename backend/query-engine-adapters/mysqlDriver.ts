// The driver for MySQL and MariaDB, configured so that it changes no values. Everything that relies on its internals is here.
import type { Duplex } from "node:stream";
import { createConnection, type Connection, type Query } from "mysql2";
import type { Target } from "../connections/savedConnection.ts";
import { openServer } from "../network/openServer.ts";
import { tlsOptions } from "../network/tlsOptions.ts";
import { checkedName } from "./checkedName.ts";

/** How long the server may take to answer and to accept the login (ms). */
const signInLimit = 20_000;

interface Packet {
    isEOF(): boolean;
    eofWarningCount(): number;
}

type Execute = (packet: Packet | undefined, connection: unknown) => boolean;

/** Calls `ended` when all rows of a result have arrived, with the server's number of warnings. The driver itself reports neither. */
export function watchEndOfResults(query: Query, ended: (warnings: number) => void): void {
    const inner = query as unknown as { execute: Execute };
    const execute = inner.execute;
    let namesEnded = false;
    inner.execute = function (packet, connection) {
        const end = packet?.isEOF() ?? false;
        const done = execute.call(this, packet, connection);
        // One such packet follows the column names, another one the rows.
        if (end && namesEnded) {
            ended(packet!.eofWarningCount());
        }
        namesEnded = end ? !namesEnded : namesEnded;
        return done;
    };
}

export async function connectMysql(target: Target): Promise<{ client: Connection; stream: Duplex }> {
    const { connection, secrets } = target;
    // A local socket needs no certificate.
    const trust = connection.host?.startsWith("/") ? undefined : tlsOptions(connection);
    const stream = await openServer(target);
    const client = createConnection({
        stream,
        // Since there is a stream already, the name is only compared with the certificate.
        host: checkedName(connection),
        user: connection.user ?? "",
        password: secrets.password ?? "",
        ...(connection.database && { database: connection.database }),
        ...(trust
            ? { ssl: { ca: trust.ca, rejectUnauthorized: trust.rejectUnauthorized, verifyIdentity: trust.rejectUnauthorized } }
            : { allowPublicKeyRetrieval: true }),
        connectTimeout: signInLimit,
        charset: "utf8mb4",
        // The server can't request files of this machine. For an UPDATE, it counts the rows found, as other engines do. With IGNORE_SPACE, it would
        // refuse `INSERT INTO position (id)`, since a function has that name.
        flags: ["-LOCAL_FILES", "FOUND_ROWS", "-IGNORE_SPACE"],
        multipleStatements: target.takesSeveral === true,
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
