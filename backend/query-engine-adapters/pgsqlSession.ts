import { buffer } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import type { Target } from "../connections/savedConnection.ts";
import { openServer } from "../network/openServer.ts";
import type { EngineSession, OpenSession, ResultColumn, Sink, Statement, TransactionState } from "../sessions/engineSession.ts";
import { firstWord } from "./firstWord.ts";
import { Lifeline, whyLost } from "./lifeline.ts";
import { pgsqlColumn, type PgsqlField, type PgsqlType } from "./pgsqlColumns.ts";
import { createPgsqlClient, signIn, type PgsqlClient } from "./pgsqlDriver.ts";
import { isFatal, type PgsqlNotice } from "./pgsqlMessages.ts";
import { PgsqlQuery } from "./pgsqlQuery.ts";

/** How long the way of a cancel may take (ms). */
const cancelLimit = 2000;

const typeNames = "select t.oid, format_type(t.oid, null), t.typname from pg_type t";
/** Types that tables bring along are left out: a large database has hundreds of thousands. */
const usualTypes = `
    ${typeNames} left join pg_type e on e.oid = t.typelem where t.typtype <> 'c' and coalesce(e.typtype, '') <> 'c'`;

/** Without it the server goes on with the query of a process that has been killed. Versions before 14 and some systems lack it. */
const watchClient = "set client_connection_check_interval = '2s'";

/** Once a transaction has asked something, its mode can't be changed any more. */
const fixMode = "select 1";

/** A cancel that comes late hits what puts things in order, so that is sent again. */
const mostTries = 3;

const transactionStates: Record<string, TransactionState> = { T: "open", E: "failed" };

class PgsqlSession implements EngineSession {
    public server = "";
    private readonly target: Target;
    private readonly client: PgsqlClient;
    private readonly lifeline: Lifeline;
    private readonly lost: (error: PgsqlNotice) => void;
    private currentDatabase = "";
    private readonly types = new Map<number, PgsqlType>();
    /** Those of the last results whose names aren't known. */
    private readonly unknownTypes = new Set<number>();
    /** Whether a script has changed how texts travel; the driver reads UTF-8 only. */
    private hasForeignTexts = false;
    private cancelling: Promise<unknown> | undefined;

    public constructor(target: Target, client: PgsqlClient, lifeline: Lifeline, lost: PgsqlSession["lost"]) {
        this.target = target;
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

    /** Learns what every session has to know. */
    public async prepare(): Promise<void> {
        const [[version = "", database = ""] = []] = await this.ask("set datestyle to iso; select version(), current_database()");
        this.server = /^\S+ [\d.]+/.exec(version)?.[0] ?? version;
        this.currentDatabase = database;
        await this.learnTypes(usualTypes);
        await this.ask(watchClient).catch(() => {});
    }

    public async run(statement: Statement, sink: Sink): Promise<boolean> {
        await this.readTexts(sink);
        const isAlone = statement.parameters !== undefined;
        const command = await (this.target.connection.readOnly ? this.runReadOnly(statement, sink) : this.send(statement, sink, isAlone));
        await this.readTexts(sink);
        if (this.unknownTypes.size > 0 && this.transaction() === "none") {
            // In an open transaction a cancelled question would take everything back. Here it costs the names until the next time.
            await this.learnTypes(`${typeNames} where t.oid in (${[...this.unknownTypes].join()})`).catch(() => {});
        }
        return command !== undefined;
    }

    public async ping(): Promise<void> {
        await this.ask("");
    }

    public cancel(): void {
        this.cancelling = Promise.race([this.sendCancel().catch(() => {}), wait(cancelLimit)]);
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

    /** Answers what the server calls the last command that it completed; nothing when it failed. */
    private async send(statement: Statement, sink: Sink, isAlone: boolean): Promise<string | undefined> {
        const { answered } = new PgsqlQuery(this.client, statement, sink, isAlone, { columnsOf: this.columnsOf, lost: this.lost });
        const command = await this.lifeline.whileAlive(answered);
        // One that comes late would hit the next statement.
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

    /** The rows of a question of our own. */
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

    private async learnTypes(question: string): Promise<void> {
        for (const [oid, name, ownName] of await this.ask(question)) {
            this.types.set(Number(oid), { name: name!, ownName: ownName! });
        }
        this.unknownTypes.clear();
    }

    private async readTexts(sink: Sink): Promise<void> {
        if (this.hasForeignTexts && this.transaction() !== "failed") {
            await this.ask("set client_encoding to utf8");
            sink.message({ severity: "warning", text: "client_encoding is UTF8 again: Pelquin reads texts in no other form." });
        }
    }

    /**
     * Only the server can tell what writes, and only in a transaction whose mode is fixed. So each statement gets one, unless
     * the script has begun its own.
     */
    private async runReadOnly(statement: Statement, sink: Sink): Promise<string | undefined> {
        if (this.transaction() !== "none") {
            // After COMMIT AND CHAIN the script's next transaction hasn't asked anything yet. Where this fails, the server refuses the statement.
            await this.ask(fixMode).catch(() => {});
            return this.send(statement, sink, true);
        }
        if (["begin", "start"].includes(firstWord(statement.text))) {
            const command = await this.send(statement, sink, true);
            await (command !== undefined && this.ask(`set transaction read only; ${fixMode}`));
            return command;
        }
        try {
            // Where this fails, the statement must not be sent.
            await this.ask(`begin read only; ${fixMode}`);
            return await this.send(statement, sink, true);
        } finally {
            for (let tries = 0; tries < mostTries && this.transaction() !== "none" && !this.lifeline.isLost; tries++) {
                // What a query's functions have set doesn't outlive it, where nothing but queries may run.
                const isKept = this.transaction() === "open" && !this.target.onlyQueries;
                await this.ask(isKept ? "commit" : "rollback").catch(() => {});
            }
        }
    }

    /** Settles when the server has passed it on. It takes a connection of its own, which needs no sign-in. */
    private async sendCancel(): Promise<void> {
        const message = Buffer.alloc(16);
        // Its length, and the number that stands for a cancel.
        [16, 80_877_102, this.client.processID, this.client.secretKey].forEach((value, at) => message.writeInt32BE(value, 4 * at));
        const stream = await openServer(this.target);
        stream.end(message);
        // The server ends it when it has passed the cancel on.
        await buffer(stream);
    }
}

export const openPgsqlSession: OpenSession = async (target, onLost) => {
    const { client, stream } = await createPgsqlClient(target);
    const lifeline = new Lifeline(onLost);
    /** A server that ends the session says why; the end of the connection that follows doesn't. */
    const lost = (error: PgsqlNotice): void =>
        lifeline.lose(isFatal(error) ? `The server ended the session: ${error.message}.` : whyLost(stream, error as Error));
    const session = new PgsqlSession(target, client, lifeline, lost);
    await signIn(client);
    client.on("error", lost);
    await session.prepare();
    return session;
};
