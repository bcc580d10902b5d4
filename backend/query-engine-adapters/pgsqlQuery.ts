import type { Cell, ResultColumn, ResultSink, Sink, Statement } from "../sessions/engineSession.ts";
import { firstWord } from "./firstWord.ts";
import { pgsqlReader, type PgsqlField } from "./pgsqlColumns.ts";
import { sendCopy, type PgsqlClient, type PgsqlConnection } from "./pgsqlDriver.ts";
import { isFatal, pgsqlMessage, type PgsqlNotice } from "./pgsqlMessages.ts";

/** The server also counts the rows of a COPY that only reads. */
const copiesIn = /\bfrom\s+(?:stdin\b|program\b|')/i;

const catalogSettings =
    "select set_config('search_path', '', true), set_config('quote_all_identifiers', 'off', true), set_config('lock_timeout', '5s', true)";

/** The first words of statements that commit a transaction. */
const keeping = new Set(["commit", "end", "prepare"]);

interface Surroundings {
    columnsOf: (fields: PgsqlField[]) => ResultColumn[];
    /** Called when the server has ended the session or the connection broke. */
    lost: (error: PgsqlNotice) => void;
}

/** A running query, which may have several statements. The driver calls its methods as the server answers. */
export class PgsqlQuery {
    /** Settles when the server is ready for the next query: with its name of the last completed command, or undefined after an error. */
    public readonly answered: Promise<string | undefined>;
    private readonly client: PgsqlClient;
    private readonly wire: PgsqlConnection;
    private readonly statement: Statement;
    private readonly sink: Sink;
    private readonly surroundings: Surroundings;
    /** Whether the text is sent as a single statement. Only then can it have parameters. */
    private readonly isAlone: boolean;
    private settle!: (command: string | undefined) => void;
    private result: ResultSink | undefined;
    private readers: ReturnType<typeof pgsqlReader>[] = [];
    private isResting = false;
    private isRunning = true;
    private copiesBytes = false;
    private hasFailed = false;
    private command = "";

    public constructor(client: PgsqlClient, statement: Statement, sink: Sink, isAlone: boolean, surroundings: Surroundings) {
        this.client = client;
        this.wire = client.connection;
        this.statement = statement;
        this.sink = sink;
        this.isAlone = isAlone;
        this.surroundings = surroundings;
        this.answered = new Promise((resolve) => {
            this.settle = resolve;
        });
        client.on("notice", this.onNotice);
        this.wire.on("copyOutResponse", this.onCopyOut);
        client.query(this as never);
    }

    public submit(): void {
        if (!this.isAlone) {
            this.wire.query(this.statement.text);
            return;
        }
        const { others = [], readsCatalog } = this.statement;
        if (readsCatalog) {
            this.sendOne({ text: catalogSettings });
        }
        for (const statement of [this.statement, ...others]) {
            this.sendOne(statement, true);
        }
        this.wire.sync();
    }

    public handleRowDescription({ fields }: { fields: PgsqlField[] }): void {
        const columns = this.surroundings.columnsOf(fields);
        this.readers = columns.some(pgsqlReader) ? columns.map(pgsqlReader) : [];
        this.result = this.sink.result(columns);
    }

    public handleDataRow({ fields }: { fields: (string | null)[] }): void {
        const { readers } = this;
        this.add(readers.length > 0 ? fields.map((value, at) => (value === null ? null : (readers[at]?.(value) ?? value))) : fields);
    }

    public handleCommandComplete({ text: tag }: { text: string }): void {
        const { text } = this.statement;
        this.end("complete");
        if (tag === "ROLLBACK" && this.command === "" && keeping.has(firstWord(text))) {
            this.hasFailed = true;
            this.sink.message({
                severity: "error",
                text: "Nothing was committed: the server rolled the transaction back, because a statement in it had failed.",
            });
        }
        this.command = tag;
        const [, verb, rows] = /^(INSERT|UPDATE|DELETE|MERGE|COPY) (?:\d+ )?(\d+)$/.exec(tag) ?? [];
        if (rows !== undefined && (verb !== "COPY" || copiesIn.test(text))) {
            this.sink.changed(Number(rows));
        }
    }

    public handleError(error: PgsqlNotice): void {
        this.isRunning = false;
        this.hasFailed = true;
        this.end("cut off");
        if (error.severity === undefined || isFatal(error)) {
            this.surroundings.lost(error);
            return;
        }
        this.sink.message(pgsqlMessage(error, this.statement.text));
        // After an error the driver drops the query and does not call `handleReadyForQuery`.
        this.wire.once("readyForQuery", () => this.handleReadyForQuery());
    }

    public handleReadyForQuery(): void {
        this.isRunning = false;
        this.wire.off("copyOutResponse", this.onCopyOut);
        this.client.off("notice", this.onNotice);
        this.settle(this.hasFailed ? undefined : this.command);
    }

    public handleEmptyQuery(): void {}

    public handlePortalSuspended(): void {}

    public handleCopyInResponse(): void {
        sendCopy(this.wire, this.statement.rows, () => this.isRunning);
        if (this.isAlone) {
            // The server has ignored the sync that was sent with the statement.
            this.wire.sync();
        }
    }

    public handleCopyData({ chunk }: { chunk: Buffer }): void {
        this.result ??= this.sink.result([
            { name: "copy", ...(this.copiesBytes ? { type: "bytea", kind: "binary" } : { type: "text", kind: "text" }) },
        ]);
        // The driver reuses this memory for the next row.
        this.add([this.copiesBytes ? Buffer.from(chunk) : chunk.toString().replace(/\r?\n$/, "")]);
    }

    private readonly onNotice = (notice: PgsqlNotice): void => this.sink.message(pgsqlMessage(notice, this.statement.text));

    private readonly onCopyOut = ({ binary }: { binary: boolean }): void => {
        this.copiesBytes = binary;
    };

    /** Without a description, the rows are ignored. */
    private sendOne({ text, parameters = [] }: Pick<Statement, "text" | "parameters">, isDescribed = false): void {
        this.wire.parse({ text });
        this.wire.bind({ values: parameters.map((value) => (value === null ? null : String(value))) });
        if (isDescribed) {
            this.wire.describe({ type: "P" });
        }
        this.wire.execute({});
    }

    private add(row: Cell[]): void {
        const rest = this.result?.add(row);
        if (rest && !this.isResting) {
            void this.pauseFor(rest);
        }
    }

    private async pauseFor(rest: Promise<void>): Promise<void> {
        this.isResting = true;
        this.wire.stream.pause();
        await rest;
        this.isResting = false;
        this.wire.stream.resume();
    }

    private end(state: "complete" | "cut off"): void {
        this.result?.end(state);
        this.result = undefined;
    }
}
