import { buffer } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { piecesOf } from "../../language/reader/index.ts";
import type { Target } from "../connections/savedConnection.ts";
import { openServer } from "../network/openServer.ts";
import type { EngineSession, OpenSession, ResultColumn, Sink, Statement, TransactionState } from "../sessions/engineSession.ts";
import { firstWord } from "./firstWord.ts";
import { Lifeline, whyLost } from "./lifeline.ts";
import { pgsqlColumn, type PgsqlField, type PgsqlType } from "./pgsqlColumns.ts";
import { createPgsqlClient, signIn, signInLimit, type PgsqlClient } from "./pgsqlDriver.ts";
import { isFatal, type PgsqlNotice } from "./pgsqlMessages.ts";
import { PgsqlQuery } from "./pgsqlQuery.ts";

/** How long it may take to deliver a cancel request (ms). */
const cancelLimit = 2000;

const typeNames = "select t.oid, format_type(t.oid, null), t.typname from pg_type t";
/** The row types of tables are left out: a large database has hundreds of thousands. */
const usualTypes = `
    ${typeNames} left join pg_type e on e.oid = t.typelem where t.typtype <> 'c' and coalesce(e.typtype, '') <> 'c'`;

/**
 * Makes the server stop the query of a client that was killed. Versions before 14 and some systems do not have this setting. A connection
 * pooler may give the session to others afterwards, but the setting changes nothing for them while they are connected.
 */
const watchClient = "set client_connection_check_interval = '2s'";

/**
 * A proxy may lead each connection to the next server, and servers ignore requests for the sessions of others. So a request is repeated while
 * the query continues: this often, with this pause (ms).
 */
const mostServers = 5;
const cancelPause = 200;

/** A late cancel may hit the COMMIT or ROLLBACK that cleans up, so it is sent again. */
const mostTries = 3;

/** Returns each statement of a text. Everything before it is replaced by spaces, so that the places of errors stay right. */
function separateStatements(statement: Statement): Statement[] {
    const { text } = statement;
    const pieces = text.includes(";") ? piecesOf(text, "pgsql") : [];
    return pieces.length > 1 && pieces.every(({ kind }) => kind === "statement")
        ? pieces.map(({ start, end }) => ({ ...statement, text: " ".repeat(start) + text.slice(start, end) }))
        : [statement];
}

const transactionStates: Record<string, TransactionState> = { T: "open", E: "failed" };

class PgsqlSession implements EngineSession {
    public server = "";
    private readonly target: Target;
    private readonly client: PgsqlClient;
    private readonly lifeline: Lifeline;
    private readonly lost: (error: PgsqlNotice) => void;
    private currentDatabase = "";
    private readonly types = new Map<number, PgsqlType>();
    /** The mode of a transaction can't be changed after its first query. */
    private readonly firstQuery: string;
    /** Types of recent results whose names have not been read yet. */
    private readonly unknownTypes = new Set<number>();
    /** Whether a script has changed the encoding of texts. The driver only reads UTF-8. */
    private hasForeignTexts = false;
    /** Settles when the server has answered the latest query. */
    private answered: Promise<unknown> = Promise.resolve();
    private cancelling: Promise<unknown> | undefined;
    /** Aborts the cancel requests that have not reached the server when their statement ends. */
    private cancelRequests = new AbortController();

    public constructor(target: Target, client: PgsqlClient, lifeline: Lifeline, lost: PgsqlSession["lost"]) {
        this.target = target;
        this.firstQuery = target.eachTransaction ?? "select 1";
        this.client = client;
        this.lifeline = lifeline;
        this.lost = lost;
        client.connection.on("parameterStatus", ({ parameterName, parameterValue }: { parameterName: string; parameterValue: string }) => {
            if (parameterName === "client_encoding") {
                this.hasForeignTexts = parameterValue !== "UTF8";
            }
        });
    }

    public get number(): string {
        return String(this.client.processID);
    }

    /** Reads the information that every session needs. */
    public async prepare(): Promise<void> {
        const first = "set datestyle to iso; select version(), current_database();";
        const [[version = "", database = ""] = [], ...types] = await this.ask(first + usualTypes);
        this.server = /^\S+ [\d.]+/.exec(version)?.[0] ?? version;
        this.currentDatabase = database;
        this.keepTypes(types);
        await this.ask(watchClient).catch(() => {});
    }

    public async run(statement: Statement, sink: Sink): Promise<boolean> {
        try {
            return await this.runWhole(statement, sink);
        } finally {
            // Over a slow tunnel it could arrive much later and hit another statement.
            this.cancelRequests.abort();
            this.cancelRequests = new AbortController();
        }
    }

    private async runWhole(statement: Statement, sink: Sink): Promise<boolean> {
        await this.readTexts(sink);
        const isAlone = (statement.parameters ?? statement.others ?? statement.readsCatalog) !== undefined;
        const mayWrite = this.target.connection.readOnly && !statement.readsCatalog;
        const command = await (mayWrite ? this.runEachReadOnly(statement, sink) : this.send(statement, sink, isAlone));
        await this.readTexts(sink);
        if (this.unknownTypes.size > 0 && this.transaction() === "none") {
            // Not in an open transaction, which would fail if this query were cancelled. If it fails here, the names are read next time.
            await this.ask(`${typeNames} where t.oid in (${[...this.unknownTypes].join()})`)
                .then((types) => this.keepTypes(types))
                .catch(() => {});
        }
        return command !== undefined;
    }

    public async ping(): Promise<void> {
        await this.ask("");
    }

    public cancel(): void {
        const request = this.sendCancels(this.cancelRequests.signal).catch(() => {});
        this.cancelling = Promise.all([this.cancelling, Promise.race([request, wait(cancelLimit)])]);
    }

    public transaction(): TransactionState {
        return transactionStates[this.client.getTransactionStatus() ?? ""] ?? "none";
    }

    public database(): string {
        return this.currentDatabase;
    }

    public async close(): Promise<void> {
        this.lifeline.close();
        await this.client.end();
    }

    /** Returns the server's name of the last completed command, or undefined if the statement failed. */
    private async send(statement: Statement, sink: Sink, isAlone: boolean): Promise<string | undefined> {
        const { answered } = new PgsqlQuery(this.client, statement, sink, isAlone, { columnsOf: this.columnsOf, lost: this.lost });
        this.answered = answered;
        const command = await this.lifeline.whileAlive(answered);
        // A late cancel would hit the next statement.
        await this.cancelling;
        return command;
    }

    private readonly columnsOf = (fields: PgsqlField[]): ResultColumn[] =>
        fields.map((field) => {
            if (!this.types.has(field.dataTypeID)) {
                this.unknownTypes.add(field.dataTypeID);
            }
            return pgsqlColumn(field, this.types);
        });

    /** Runs one of Pelquin's own queries and returns its rows. */
    private async ask(text: string): Promise<string[][]> {
        const rows: string[][] = [];
        let problem = "";
        const sink: Sink = {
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
        };
        if ((await this.send({ text }, sink, false)) === undefined) {
            throw new Error(problem);
        }
        return rows;
    }

    private keepTypes(rows: string[][]): void {
        for (const [oid, name, ownName] of rows) {
            this.types.set(Number(oid), { name: name!, ownName: ownName! });
        }
        this.unknownTypes.clear();
    }

    private async readTexts(sink: Sink): Promise<void> {
        if (this.hasForeignTexts && this.transaction() !== "failed") {
            await this.ask("set client_encoding to utf8");
            sink.message({
                severity: "warning",
                text: "client_encoding has been reset to UTF8: Pelquin can't read any other encoding.",
            });
        }
    }

    /** Scripts can join statements by `\;`. The server only accepts single ones here. */
    private async runEachReadOnly(statement: Statement, sink: Sink): Promise<string | undefined> {
        let command: string | undefined;
        for (const one of this.target.onlyQueries ? [statement] : separateStatements(statement)) {
            command = await this.runReadOnly(one, sink);
            if (command === undefined) {
                break;
            }
        }
        return command;
    }

    /**
     * Only the server knows which statements write, and it only refuses them in a transaction that can't leave its read-only mode. So each
     * statement runs in such a transaction, unless the script has started its own.
     */
    private async runReadOnly(statement: Statement, sink: Sink): Promise<string | undefined> {
        if (this.transaction() !== "none") {
            // COMMIT AND CHAIN begins a transaction whose mode could still be changed. If this query fails, the server refuses the statement.
            await this.ask(this.firstQuery).catch(() => {});
            return this.send(statement, sink, true);
        }
        if (["begin", "start"].includes(firstWord(statement.text))) {
            const command = await this.send(statement, sink, true);
            await (command !== undefined && this.ask(`set transaction read only; ${this.firstQuery}`));
            return command;
        }
        try {
            // If this fails, the statement must not be sent.
            await this.ask(`begin read only; ${this.firstQuery}`);
            return await this.send(statement, sink, true);
        } finally {
            for (let tries = 0; tries < mostTries && this.transaction() !== "none" && !this.lifeline.isLost; tries++) {
                // Where only queries may run, settings that their functions have changed are rolled back, too.
                const isKept = this.transaction() === "open" && !this.target.onlyQueries;
                await this.ask(isKept ? "commit" : "rollback").catch(() => {});
            }
        }
    }

    private async sendCancels(signal: AbortSignal): Promise<void> {
        const { answered } = this;
        let isRunning = true;
        for (let tries = 0; isRunning && tries < mostServers; tries++) {
            await this.sendCancel(signal);
            isRunning = await Promise.race([answered.then(() => false), wait(cancelPause, true)]);
        }
    }

    /** Asks the server to cancel, over a separate connection that needs no sign-in. Settles when the request has been delivered. */
    private async sendCancel(signal: AbortSignal): Promise<void> {
        const message = Buffer.alloc(16);
        // The length of the message and the code for a cancel request.
        [16, 80_877_102, this.client.processID, this.client.secretKey].forEach((value, at) => message.writeInt32BE(value, 4 * at));
        const stream = await openServer(this.target);
        if (signal.aborted) {
            stream.destroy();
            return;
        }
        signal.addEventListener("abort", () => stream.destroy());
        // The server closes the connection once it has passed the request on. If Pelquin closed its side first, PgBouncer 1.18 would crash.
        stream.write(message);
        await buffer(stream);
        // A tunnel would stay open.
        stream.destroy();
    }
}

export const openPgsqlSession: OpenSession = async (target, onLost) => {
    const { client, stream } = await createPgsqlClient(target);
    const lifeline = new Lifeline(onLost);
    /** A server that ends the session gives the reason; the closed connection that follows does not. */
    const lost = (error: PgsqlNotice): void =>
        lifeline.lose(isFatal(error) ? `The server ended the session: ${error.message}.` : whyLost(stream, error as Error));
    const session = new PgsqlSession(target, client, lifeline, lost);
    await signIn(client);
    client.on("error", lost);
    // A connection pooler signs users in even if the server behind it is down or busy.
    const silence = setTimeout(() => stream.destroy(new Error("timeout expired")), signInLimit).unref();
    client.connection.once("commandComplete", () => clearTimeout(silence));
    await session.prepare();
    return session;
};
