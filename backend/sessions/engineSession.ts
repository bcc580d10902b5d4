// What an engine must provide so that its sessions can run. All of it runs in a session's own process: the back end's main thread loads no
// driver.
import type { Target } from "../connections/savedConnection.ts";

/** A value as the server sent it. Text stays text, whatever its type, so that nothing is rounded or shifted. */
export type Cell = string | Uint8Array | null;

/**
 * What a value means to code that shows, sorts or exports it. An "integer" has at most 53 bits; any other number is a "number". A "date"
 * has no time of day, a "timestamp" has no time zone and an "instant" has one; all are in ISO format as far as the engine writes it.
 * "spatial" values are the bytes that the engine stores.
 */
export type ValueKind =
    | "text"
    | "integer"
    | "number"
    | "boolean"
    | "date"
    | "time"
    | "timestamp"
    | "instant"
    | "binary"
    | "json"
    | "xml"
    | "spatial";

export interface ResultColumn {
    name: string;
    /**
     * As the engine writes it, with its length or precision: "numeric(10,2)". An execution plan has the type "plan", and the only other
     * column allowed is its statement.
     */
    type: string;
    kind: ValueKind;
    /** The code page in which SQL Server or Oracle stores the column's texts, such as "CP1252". Undefined if it has every letter. */
    codePage?: string;
    /** Whether SQL Server numbers this column of a table itself. */
    isNumbered?: boolean;
}

/** The result of a query, in memory. */
export interface QueryResult {
    columns: ResultColumn[];
    rows: Cell[][];
}

/** A part of a statement's text, in UTF-16 units from its start; `to` is exclusive. */
export interface Place {
    from: number;
    to: number;
}

export interface Message {
    severity: "info" | "warning" | "error";
    text: string;
    /** The server's own code: "42P01", "208", "ORA-00942". */
    code?: string;
    /** Anything the server adds, such as a hint, on separate lines. */
    detail?: string;
    /** The part of the statement that the message refers to. */
    place?: Place;
}

export interface Statement {
    text: string;
    /**
     * The rows that follow a `COPY ... FROM STDIN`, without the line that ends them. An asynchronous source is only read as fast as the
     * server takes the rows.
     */
    rows?: string | readonly Uint8Array[] | AsyncIterable<Uint8Array>;
    /** Values for the engine's own placeholders. The program's own queries use them, scripts don't. */
    parameters?: (string | number | null)[];
    /**
     * Queries that are sent with this one, so that all take a single round trip. Each returns a result. Only for PostgreSQL, and for
     * MySQL's sessions with `takesSeveral`.
     */
    others?: readonly Pick<Statement, "text" | "parameters">[];
    /**
     * In PostgreSQL, a query on the catalog runs without a search path, so that every name in an expression includes its schema. It gives up
     * if another session's uncommitted change blocks a table for too long. These settings end with the query or its transaction, since a
     * connection pooler may give the connection to another program afterwards.
     */
    readsCatalog?: boolean;
    /** Adds the execution plan that the server used as a last result, if the engine can do that. */
    withPlan?: boolean;
    /** With `withPlan`: rolls back the statement's changes. */
    takenBack?: boolean;
    /** The next statement asks how many rows this one changed, so Pelquin must not send another query in between. */
    isCountAsked?: boolean;
    /** Switches the session to this database of its server. The statement has no text then. */
    database?: string;
}

export type TransactionState = "none" | "open" | "failed";

/** Receives what a statement produces, in the order in which it arrives. */
export interface Sink {
    result(columns: ResultColumn[]): ResultSink;
    message(message: Message): void;
    /** Reports how many rows the statement changed. */
    changed(rows: number): void;
    /** Reports that no transaction is open at this point of a SQL Server batch. The rest of the batch may begin one. */
    settled?(): void;
}

export interface ResultSink {
    /**
     * Returns a promise when rows arrive faster than they are used. The engine should then pause the server until it settles; rows that are
     * already on their way may still be added.
     */
    add(row: Cell[]): Promise<void> | undefined;
    /** "cut off" when rows are missing because of an error or a cancel. */
    end(state: "complete" | "cut off"): void;
}

export interface EngineSession {
    /** The server's name and version: "PostgreSQL 18.4". */
    server: string;
    /** The server's own number for this session. */
    number: string;
    /**
     * Runs one statement and settles when the server is ready for the next one: with false if this one failed or was cancelled. Errors go
     * to the sink; the promise rejects only when the session itself is lost.
     */
    run(statement: Statement, sink: Sink): Promise<boolean>;
    /**
     * Runs statements until one fails, and returns the number of rows that each has changed. Only for an engine that can't run several at
     * once in any other way.
     */
    changeEach?(statements: readonly string[]): Promise<{ counts: number[]; failure?: Error }>;
    /** Settles when the server has answered in any way. Has no effect that a statement could notice. */
    ping(): Promise<void>;
    /** Asks the server to stop what it is doing. `run` then settles by itself, or never if the engine can't stop. */
    cancel(): void;
    /** The state that the server last reported. */
    transaction(): TransactionState;
    /** The database or schema in which names without one are looked up now. A script may have changed it. */
    database(): string | undefined;
    close(): Promise<void>;
}

/** `onLost` is called once, with the reason, when the server or the connection to it is gone. */
export type OpenSession = (target: Target, onLost: (why: string) => void) => Promise<EngineSession>;
