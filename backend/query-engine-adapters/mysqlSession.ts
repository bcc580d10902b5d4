import type { Connection, FieldPacket, QueryError, ResultSetHeader } from "mysql2";
import type { OpenSession, ResultSink, Sink, Statement } from "../sessions/engineSession.ts";
import { changesData, firstWord } from "./firstWord.ts";
import { Lifeline, whyLost } from "./lifeline.ts";
import { mysqlColumn, type MysqlColumn } from "./mysqlColumns.ts";
import { connectMysql, watchEndOfResults } from "./mysqlDriver.ts";
import { mysqlError, mysqlWarning, worthTelling } from "./mysqlMessages.ts";

/** Bits of the status that the server sends with each answer. */
const inTransaction = 0x0001;
const inReadOnlyTransaction = 0x2000;

/**
 * Matches statements that turn off the read-only mode and could write in the same statement. If an earlier one turned it off, the mode is
 * turned on again before each statement.
 */
const writesAnyway = /\b(?:tx|transaction)_read_only\s*:?=/i;

/** Compound statements, which could begin and commit a transaction that writes. */
const compound = new Set(["begin", "if", "case", "for", "loop", "repeat", "while", "execute"]);
const allowsWriting = /\bread\s+write\b/i;
/**
 * Finds a procedure that turns off the read-only mode, among those this user may read. All are searched, since procedures can call each
 * other.
 */
const writingProcedures = `
    select concat(routine_schema, '.', routine_name) from information_schema.routines
    where routine_schema not in ('sys', 'mysql') and routine_definition regexp 'read[[:space:]]+write|_read_only' limit 1`;

/** How many connections may be opened to find the server of a running query. */
const mostServers = 5;
/** Identifies the server, since several may share an address. */
const whichServer = "select concat(@@hostname, ':', @@port)";

/** Properties that the driver's types leave out. */
type Client = Connection & { serverStatus: number };

/** Runs one of Pelquin's own queries and returns its rows. */
const ask = (client: Connection, text: string): Promise<string[][]> =>
    new Promise((resolve, reject) => {
        client.query(text, (error, rows) => {
            if (error) {
                reject(error);
            } else {
                resolve(
                    Array.isArray(rows)
                        ? (rows as unknown as (Buffer | null)[][]).map((row) => row.map((cell) => cell?.toString() ?? ""))
                        : [],
                );
            }
        });
    });

export const openMysqlSession: OpenSession = async (target, onLost) => {
    const lifeline = new Lifeline(onLost);
    const connected = await connectMysql(target);
    const client = connected.client as Client;
    client.on("error", (error) => lifeline.lose(whyLost(connected.stream, error)));
    client.on("end", () => lifeline.lose(whyLost(connected.stream)));
    // If the connection breaks during a query, the driver tells only that query.
    connected.stream.once("error", (error) => lifeline.lose(whyLost(connected.stream, error)));
    connected.stream.once("close", () => lifeline.lose(whyLost(connected.stream)));
    const settings = [
        // Selects the server's default collation for this character set, which isn't possible during sign-in.
        "names utf8mb4",
        // In seconds. By default, a client that pauses the server for a minute would lose the connection and the remaining rows.
        "session net_write_timeout = 86400",
        ...(target.runsScripts ? [] : ["session autocommit = 1"]),
    ];
    await lifeline.whileAlive(ask(client, `set ${settings.join(", ")}`));
    const about = "select version(), database(), @@max_allowed_packet";
    const [[version = "", initialDatabase, packet] = []] = await lifeline.whileAlive(ask(client, about));
    /** The command takes up to three bytes of its packet. */
    const mostBytes = Number(packet) - 3;
    // Some servers that speak this protocol don't have these variables.
    const identify = async (connection: Connection): Promise<string | undefined> =>
        (await ask(connection, whichServer).catch(() => []))[0]?.[0];
    const identity = await lifeline.whileAlive(identify(client));
    const { readOnly = false } = target.connection;
    let database = initialDatabase || undefined;
    let running: Sink | undefined;
    let cancelled = false;
    /** Whether the statement has returned rows. A function that was cancelled, such as SLEEP, returns a value instead of an error. */
    let gaveRows = false;
    let cancelling: Promise<void> | undefined;

    /** Restores the character set if a script has changed it: with any other, some characters of the texts would be lost. */
    async function keepCharacters({ stateChanges }: ResultSetHeader): Promise<void> {
        const changes = Object.entries(stateChanges?.systemVariables ?? {});
        if (changes.some(([name, value]) => name.startsWith("character_set_") && value !== "utf8mb4")) {
            await ask(client, "set names utf8mb4");
        }
    }

    async function tellWarnings(sink: Sink, counted: number, failure?: QueryError): Promise<void> {
        const rows = await ask(client, "show warnings");
        for (const row of rows) {
            if (row[1] !== String(failure?.errno)) {
                sink.message(mysqlWarning(row));
            }
        }
        if (counted > rows.length) {
            const text = `The statement caused ${counted} warnings. The server keeps the first ${rows.length} (max_error_count).`;
            sink.message({ severity: "info", text });
        }
    }

    async function send({ text, parameters, others = [], isCountAsked }: Statement, sink: Sink): Promise<boolean> {
        let columns: MysqlColumn[] = [];
        let result: ResultSink | undefined;
        let warnings = 0;
        let failure: QueryError | undefined;
        let lastAnswer: ResultSetHeader | undefined;

        const begin = (fields: FieldPacket[] | undefined) => {
            if (fields) {
                gaveRows = true;
                columns = fields.map(mysqlColumn);
                result = sink.result(columns.map(({ name, type, kind }) => ({ name, type, kind })));
            }
        };
        const add = (row: (Buffer | null)[]) => {
            const busy = result?.add(row.map((cell, at) => cell && columns[at]!.read(cell)));
            if (busy) {
                client.pause();
                const goOn = () => client.resume();
                busy.then(goOn, goOn);
            }
        };
        const end = (counted: number) => {
            warnings = counted;
            result?.end("complete");
            result = undefined;
        };
        const answer = (given: ResultSetHeader) => {
            lastAnswer = given;
            warnings = given.warningStatus;
            database = (given.stateChanges?.schema ?? database) || undefined;
            if (given.affectedRows > 0 || changesData(text)) {
                sink.changed(given.affectedRows);
            }
            if (worthTelling(given.info)) {
                sink.message({ severity: "info", text: given.info.replaceAll("  ", ", ") });
            }
        };
        const sql = [text, ...others.map((other) => other.text)].join(";\n");
        const values = [...(parameters ?? []), ...others.flatMap((other) => other.parameters ?? [])];
        const bytes = [sql, ...values].reduce<number>((sum, part) => sum + Buffer.byteLength(String(part ?? "")), 0);
        if (bytes >= mostBytes) {
            // The server would end the session without a reason.
            const sizes = `The statement has ${bytes.toLocaleString("en")} bytes, and the server accepts fewer than ${mostBytes.toLocaleString("en")}.`;
            sink.message({ severity: "error", text: `${sizes} It was not sent. Split it, or raise max_allowed_packet on the server.` });
            return false;
        }
        try {
            await lifeline.whileAlive(
                new Promise<void>((resolve) => {
                    const query = client.query({ sql, ...(values.length > 0 && { values }) });
                    watchEndOfResults(query, end);
                    query.on("fields", begin);
                    query.on("result", (given: (Buffer | null)[] | ResultSetHeader) => (Array.isArray(given) ? add(given) : answer(given)));
                    query.on("error", (error: QueryError) => {
                        failure = error;
                        sink.message(mysqlError(error.errno ?? 0, error.message, text));
                    });
                    query.on("end", resolve);
                }),
            );
        } finally {
            result?.end("cut off");
        }
        if (isCountAsked && !failure && warnings > 0) {
            // SHOW WARNINGS would make ROW_COUNT() return -1.
            const what = warnings === 1 ? "a warning" : `${warnings} warnings`;
            const why = "Reading the text would change ROW_COUNT(), which the next statement uses.";
            sink.message({ severity: "warning", text: `The statement caused ${what}. ${why}` });
        } else if (failure || warnings > 0) {
            // The answer to SHOW WARNINGS also shows whether the error ended the transaction.
            await lifeline.whileAlive(tellWarnings(sink, warnings, failure));
        }
        if (lastAnswer) {
            await lifeline.whileAlive(keepCharacters(lastAnswer));
        }
        return !failure;
    }

    /**
     * Runs a statement in read-only mode. That mode applies to each transaction that begins afterwards, unless a statement asks for another
     * one.
     */
    async function sendReadOnly(statement: Statement, sink: Sink): Promise<boolean> {
        const refuse = (why: string): false => {
            sink.message({ severity: "error", text: `This connection is read-only, and ${why}` });
            return false;
        };
        const { text } = statement;
        const word = firstWord(text);
        if (writesAnyway.test(text) || (compound.has(word) && allowsWriting.test(text))) {
            return refuse("the statement would change that. It was not sent.");
        }
        if (word === "call") {
            const [[procedure] = []] = await lifeline.whileAlive(ask(client, writingProcedures));
            if (procedure !== undefined) {
                return refuse(`the procedure ${procedure} could turn that off, so no procedures can be called.`);
            }
        }
        await lifeline.whileAlive(ask(client, "set session transaction read only"));
        const worked = await send(statement, sink);
        if ((client.serverStatus & (inTransaction | inReadOnlyTransaction)) === inTransaction) {
            await lifeline.whileAlive(ask(client, "rollback"));
            sink.message({
                severity: "error",
                text: "This connection is read-only. The transaction that allowed writing has been rolled back.",
            });
            return false;
        }
        return worked;
    }

    /** Stops the query over a separate connection, since this one is busy. A proxy may lead each connection to the next server. */
    async function killQuery(): Promise<void> {
        let found: string | undefined;
        for (let tries = 0; tries < mostServers; tries++) {
            const { client: other } = await connectMysql(target);
            other.on("error", () => {});
            try {
                found = await identify(other);
                if (found === identity) {
                    await ask(other, `kill query ${client.threadId}`);
                    return;
                }
            } finally {
                other.destroy();
            }
        }
        throw new Error(`another server answered (${found}, not ${identity})`);
    }

    function cancel(): void {
        const sink = running;
        if (!sink || cancelling) {
            return;
        }
        cancelled = true;
        // Incoming rows would delay the other connection by seconds.
        client.pause();
        cancelling = killQuery()
            .catch((error: Error) => {
                sink.message({ severity: "warning", text: `The server could not be asked to stop: ${error.message}` });
            })
            .finally(() => {
                client.resume();
                cancelling = undefined;
            });
    }

    return {
        server: `${/mariadb/i.test(version) ? "MariaDB" : "MySQL"} ${/^[\d.]*\d/.exec(version)?.[0] ?? version}`,
        number: String(client.threadId),
        async run(statement, sink) {
            running = sink;
            cancelled = false;
            gaveRows = false;
            try {
                const worked = await (readOnly ? sendReadOnly : send)(statement, sink);
                // A late request to stop must not reach the next statement.
                await cancelling;
                return worked && !(cancelled && gaveRows);
            } finally {
                running = undefined;
            }
        },
        ping: () =>
            lifeline.whileAlive(
                new Promise((resolve, reject) => {
                    client.ping((error) => (error ? reject(error) : resolve()));
                }),
            ),
        cancel,
        transaction: () => (client.serverStatus & inTransaction ? "open" : "none"),
        database: () => database,
        async close() {
            lifeline.close();
            cancel();
            await cancelling;
            client.destroy();
        },
    };
};
