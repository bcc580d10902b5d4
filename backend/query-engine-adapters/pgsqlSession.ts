import type { Socket } from "node:net";
import { buffer } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import type { Client } from "pg";
import { openServer } from "../network/openServer.ts";
import { certificateName, tlsOptions } from "../network/tlsOptions.ts";
import type { Cell, OpenSession, ResultSink, Sink, Statement, TransactionState } from "../sessions/engineSession.ts";
import { firstWord } from "./firstWord.ts";
import { Lifeline, whyLost } from "./lifeline.ts";
import { pgsqlColumn, pgsqlReader, type PgsqlField, type PgsqlType } from "./pgsqlColumns.ts";
import { isFatal, pgsqlMessage, type PgsqlNotice } from "./pgsqlMessages.ts";

/** How long a sign-in, and the way of a cancel, may take (ms). */
const signInLimit = 30_000;
const cancelLimit = 2000;

/** Types that tables bring along are left out: a large database has hundreds of thousands. */
const knownTypes = `
    select t.oid, format_type(t.oid, null), t.typname from pg_type t left join pg_type e on e.oid = t.typelem
    where t.typtype <> 'c' and coalesce(e.typtype, '') <> 'c'`;

/** Without it the server goes on with the query of a process that has been killed. Versions before 14 and some systems lack it. */
const watchClient = "set client_connection_check_interval = '2s'";

/** The server counts the rows of a COPY in both directions. */
const copiesIn = /\bfrom\s+(?:stdin\b|program\b|')/i;

/** Once a transaction has asked something, its mode can't be changed any more. */
const fixMode = "select 1";

/** What the driver has beyond its types. */
interface PgsqlConnection extends NodeJS.EventEmitter {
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
type PgsqlClient = Omit<Client, "connection"> & {
    connection: PgsqlConnection;
    processID: number;
    secretKey: number;
};

/** The driver would copy all of it once more. */
function sendCopyData({ stream }: PgsqlConnection, rows: Uint8Array): void {
    const head = Buffer.from("d....", "latin1");
    // The length counts itself.
    head.writeInt32BE(rows.length + 4, 1);
    stream.write(head);
    stream.write(rows);
}

/** Sends rows as they come, and no more than the server takes. `isWanted` turns false when it has refused some. */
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

const transactionStates: Record<string, TransactionState> = { T: "open", E: "failed" };

/** The driver fills from these what a connection leaves open. */
function forgetEnvironment(): void {
    for (const name of Object.keys(process.env)) {
        if (name.startsWith("PG")) {
            delete process.env[name];
        }
    }
}

export const openPgsqlSession: OpenSession = async (target, onLost) => {
    forgetEnvironment();
    const { Client } = (await import("pg")).default;
    const { connection, secrets } = target;
    const { user = "postgres", database = user, readOnly = false } = connection;
    const stream = await openServer(target);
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
    const wire = client.connection;

    const lifeline = new Lifeline(onLost);
    /** A server that ends the session says why; the end of the connection that follows doesn't. */
    const lose = (error: PgsqlNotice): void =>
        lifeline.lose(isFatal(error) ? `The server ended the session: ${error.message}.` : whyLost(stream, error as Error));

    /** Whether a script has changed how texts travel; the driver reads UTF-8 only. */
    let hasForeignTexts = false;
    wire.on("parameterStatus", ({ parameterName, parameterValue }: { parameterName: string; parameterValue: string }) => {
        if (parameterName === "client_encoding") {
            hasForeignTexts = parameterValue !== "UTF8";
        }
    });
    await client.connect();
    client.on("error", lose);

    const types = new Map<number, PgsqlType>();
    let hasUnknownType = false;
    let cancelling: Promise<unknown> | undefined;

    /** Answers what the server calls the last command that it completed; nothing when it failed. One statement only can go `alone`. */
    function send({ text, rows: copied, parameters = [] }: Statement, sink: Sink, alone: boolean): Promise<string | undefined> {
        const onNotice = (notice: PgsqlNotice): void => sink.message(pgsqlMessage(notice, text));
        const sent = new Promise<string | undefined>((resolve) => {
            let result: ResultSink | undefined;
            let readers: ReturnType<typeof pgsqlReader>[] = [];
            let isResting = false;
            let isRunning = true;
            let copiesBytes = false;
            let command = "";
            const onCopyOut = ({ binary }: { binary: boolean }): void => {
                copiesBytes = binary;
            };
            client.on("notice", onNotice);
            wire.on("copyOutResponse", onCopyOut);
            const finish = async (completed: string | undefined): Promise<void> => {
                isRunning = false;
                wire.off("copyOutResponse", onCopyOut);
                client.off("notice", onNotice);
                // One that comes late would hit the next statement.
                await cancelling;
                resolve(completed);
            };
            const end = (state: "complete" | "cut off"): void => {
                result?.end(state);
                result = undefined;
            };
            const pauseFor = async (rest: Promise<void>): Promise<void> => {
                isResting = true;
                wire.stream.pause();
                await rest;
                isResting = false;
                wire.stream.resume();
            };
            const add = (row: Cell[]): void => {
                const rest = result!.add(row);
                if (rest && !isResting) {
                    void pauseFor(rest);
                }
            };
            client.query({
                submit() {
                    if (!alone) {
                        wire.query(text);
                        return;
                    }
                    wire.parse({ text });
                    wire.bind({ values: parameters.map((value) => (value === null ? null : String(value))) });
                    wire.describe({ type: "P" });
                    wire.execute({});
                    wire.sync();
                },
                handleRowDescription({ fields }: { fields: PgsqlField[] }) {
                    hasUnknownType ||= fields.some(({ dataTypeID }) => !types.has(dataTypeID));
                    const columns = fields.map((field) => pgsqlColumn(field, types));
                    readers = columns.some(pgsqlReader) ? columns.map(pgsqlReader) : [];
                    result = sink.result(columns);
                },
                handleDataRow({ fields }: { fields: (string | null)[] }) {
                    add(readers.length > 0 ? fields.map((value, at) => (value === null ? null : (readers[at]?.(value) ?? value))) : fields);
                },
                handleCommandComplete({ text: tag }: { text: string }) {
                    end("complete");
                    command = tag;
                    const [, verb, rows] = /^(INSERT|UPDATE|DELETE|MERGE|COPY) (?:\d+ )?(\d+)$/.exec(tag) ?? [];
                    if (rows !== undefined && (verb !== "COPY" || copiesIn.test(text))) {
                        sink.changed(Number(rows));
                    }
                },
                handleError(error: PgsqlNotice) {
                    isRunning = false;
                    end("cut off");
                    if (error.severity === undefined || isFatal(error)) {
                        lose(error);
                        return;
                    }
                    sink.message(pgsqlMessage(error, text));
                    // The driver forgets the query now and doesn't tell it when the server is ready.
                    wire.once("readyForQuery", () => void finish(undefined));
                },
                handleReadyForQuery: () => void finish(command),
                handleEmptyQuery() {},
                handlePortalSuspended() {},
                handleCopyInResponse() {
                    if (copied === undefined) {
                        wire.sendCopyFail("no rows follow the statement");
                    } else if (typeof copied === "object" && Symbol.asyncIterator in copied) {
                        void sendComingRows(wire, copied, () => isRunning);
                    } else {
                        for (const part of typeof copied === "string" ? [Buffer.from(copied)] : copied) {
                            sendCopyData(wire, part);
                        }
                        wire.endCopyFrom();
                    }
                    if (alone) {
                        // The server has passed over the one that came with the statement.
                        wire.sync();
                    }
                },
                handleCopyData({ chunk }: { chunk: Buffer }) {
                    result ??= sink.result([
                        { name: "copy", ...(copiesBytes ? { type: "bytea", kind: "binary" } : { type: "text", kind: "text" }) },
                    ]);
                    // The driver writes the next ones over these bytes.
                    add([copiesBytes ? Buffer.from(chunk) : chunk.toString().replace(/\r?\n$/, "")]);
                },
            } as never);
        });
        return lifeline.whileAlive(sent);
    }

    /** The rows of a question of our own. */
    async function ask(text: string): Promise<string[][]> {
        const rows: string[][] = [];
        let problem = "";
        const completed = await send(
            { text },
            {
                result: () => ({
                    add(row) {
                        rows.push(row as string[]);
                        return undefined;
                    },
                    end() {},
                }),
                message({ severity, text }) {
                    problem ||= severity === "error" ? text : "";
                },
                changed() {},
            },
            false,
        );
        if (completed === undefined) {
            throw new Error(problem);
        }
        return rows;
    }

    async function learnTypes(): Promise<void> {
        hasUnknownType = false;
        for (const [oid, name, ownName] of await ask(knownTypes)) {
            types.set(Number(oid), { name: name!, ownName: ownName! });
        }
    }

    const state = (): TransactionState => transactionStates[client.getTransactionStatus() ?? ""] ?? "none";

    /**
     * Only the server can tell what writes, and only in a transaction whose mode is fixed. So each statement gets one, unless
     * the script has begun its own.
     */
    async function runReadOnly(statement: Statement, sink: Sink): Promise<string | undefined> {
        const isAlone = state() === "none";
        if (isAlone && ["begin", "start"].includes(firstWord(statement.text))) {
            const command = await send(statement, sink, true);
            await (command !== undefined && ask(`set transaction read only; ${fixMode}`));
            return command;
        }
        // After COMMIT AND CHAIN the script's next transaction hasn't asked anything yet. A failed one refuses, which does no harm.
        await ask(isAlone ? `begin read only; ${fixMode}` : fixMode).catch(() => {});
        const command = await send(statement, sink, true);
        if (isAlone && state() !== "none") {
            // What a query's functions have set doesn't outlive it, where nothing but queries may run.
            await ask(target.onlyQueries ? "rollback" : "commit");
        }
        return command;
    }

    /** Settles when the server has passed it on. It takes a connection of its own, which needs no sign-in. */
    async function sendCancel(): Promise<void> {
        const message = Buffer.alloc(16);
        // Its length, and the number that stands for a cancel.
        [16, 80_877_102, client.processID, client.secretKey].forEach((value, at) => message.writeInt32BE(value, 4 * at));
        const stream = await openServer(target);
        stream.end(message);
        // The server ends it when it has passed the cancel on.
        await buffer(stream);
    }

    const [[version = "", currentDatabase = ""] = []] = await ask("set datestyle to iso; select version(), current_database()");
    await learnTypes();
    await ask(watchClient).catch(() => {});

    return {
        server: /^\S+ [\d.]+/.exec(version)?.[0] ?? version,
        number: String(client.processID),
        async run(statement, sink) {
            const command = await (readOnly ? runReadOnly(statement, sink) : send(statement, sink, statement.parameters !== undefined));
            if (hasForeignTexts && state() !== "failed") {
                await ask("set client_encoding to utf8");
                sink.message({ severity: "warning", text: "client_encoding is UTF8 again: Pelquin reads texts in no other form." });
            }
            if (hasUnknownType && state() !== "failed") {
                await learnTypes();
            }
            return command !== undefined;
        },
        async ping() {
            await ask("");
        },
        cancel() {
            cancelling = Promise.race([sendCancel().catch(() => {}), wait(cancelLimit)]);
        },
        transaction: state,
        database: () => currentDatabase,
        async close() {
            lifeline.close();
            await client.end();
        },
    };
};
