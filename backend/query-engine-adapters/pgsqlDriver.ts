// The PostgreSQL driver. Everything that relies on its internals is here.
import type { Socket } from "node:net";
import type { Client } from "pg";
import type { Target } from "../connections/savedConnection.ts";
import { openServer } from "../network/openServer.ts";
import { certificateName, tlsOptions } from "../network/tlsOptions.ts";

/** How long signing in may take (ms), and then the first answer to a query. */
export const signInLimit = 30_000;

/** Parts of the driver that its types don't describe. */
export interface PgsqlConnection extends NodeJS.EventEmitter {
    stream: Socket;
    query(text: string): void;
    parse(query: { text: string }): void;
    bind(values: { values: (string | null)[] }): void;
    describe(what: { type: "P" }): void;
    execute(what: object): void;
    sync(): void;
    sendCopyFail(why: string): void;
    endCopyFrom(): void;
}
export type PgsqlClient = Omit<Client, "connection"> & {
    connection: PgsqlConnection;
    processID: number;
    secretKey: number;
};

/** The driver would use these variables for whatever a connection does not specify. */
function forgetEnvironment(): void {
    for (const name of Object.keys(process.env)) {
        if (name.startsWith("PG")) {
            delete process.env[name];
        }
    }
}

/** Creates a client that is connected but not signed in yet. */
export async function createPgsqlClient(target: Target): Promise<{ client: PgsqlClient; stream: Socket }> {
    forgetEnvironment();
    const { Client } = (await import("pg")).default;
    const { connection, secrets } = target;
    const { user = "postgres", database = user } = connection;
    const stream = (await openServer(target)) as Socket;
    const client = new Client({
        // Already connected: the driver only compares the name with the certificate.
        stream: () => stream,
        host: certificateName(connection),
        user,
        database,
        password: () => secrets.password ?? "",
        ssl: tlsOptions(connection) ?? false,
        connectionTimeoutMillis: signInLimit,
        application_name: "Pelquin",
    }) as unknown as PgsqlClient;
    return { client, stream };
}

/** Signs in. If the password is missing, the driver's own message is of no use to users. */
export async function signIn(client: PgsqlClient): Promise<void> {
    let isOther = false;
    try {
        const signedIn = client.connect();
        // MySQL speaks first. The driver would wait for the rest of a message that seems to begin with the greeting's length.
        client.connection.stream.once("data", (first: Buffer) => {
            isOther = first[3] === 0 && first[4] === 10;
        });
        await signedIn;
    } catch (error) {
        if (isOther) {
            throw new Error("received invalid response: MySQL's greeting", { cause: error });
        }
        if (/client password must be/.test((error as Error).message)) {
            throw Object.assign(new Error("The server requires a password, but none was given.", { cause: error }), { code: "28P01" });
        }
        throw error;
    }
}

/** Writes rows directly, because the driver would copy them once more. */
function sendCopyData({ stream }: PgsqlConnection, rows: Uint8Array): void {
    const head = Buffer.from("d....", "latin1");
    // The length includes its own four bytes.
    head.writeInt32BE(rows.length + 4, 1);
    stream.write(head);
    stream.write(rows);
}

/** Sends rows as they come, no faster than the server accepts them. `isWanted` becomes false when the server has refused some. */
async function sendComingRows(wire: PgsqlConnection, rows: AsyncIterable<Uint8Array>, isWanted: () => boolean): Promise<void> {
    const { stream } = wire;
    try {
        for await (const part of rows) {
            if (!isWanted()) {
                return;
            }
            sendCopyData(wire, part);
            if (stream.writableNeedDrain) {
                await new Promise<void>((resolve) => {
                    const goOn = (): void => {
                        stream.off("drain", goOn).off("close", goOn);
                        resolve();
                    };
                    stream.on("drain", goOn).on("close", goOn);
                });
            }
        }
        if (isWanted()) {
            wire.endCopyFrom();
        }
    } catch (error) {
        if (isWanted()) {
            wire.sendCopyFail((error as Error).message);
        }
    }
}

/** Sends the rows that follow a COPY. */
export function sendCopy(
    wire: PgsqlConnection,
    rows: string | readonly Uint8Array[] | AsyncIterable<Uint8Array> | undefined,
    isWanted: () => boolean,
): void {
    if (rows === undefined) {
        wire.sendCopyFail("no rows follow the statement");
    } else if (typeof rows === "object" && Symbol.asyncIterator in rows) {
        void sendComingRows(wire, rows, isWanted);
    } else {
        for (const part of typeof rows === "string" ? [Buffer.from(rows)] : rows) {
            sendCopyData(wire, part);
        }
        wire.endCopyFrom();
    }
}
