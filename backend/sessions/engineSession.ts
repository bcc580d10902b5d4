// What an engine brings so that its sessions can run. All of it lives in a session's own process: the back end's main
// thread loads no driver.
import type { Target } from "../connections/savedConnection.ts";

/** A value as the server sent it: text stays text, whatever its type, so that nothing is rounded or shifted. */
export type Cell = string | Uint8Array | null;

/**
 * What a value means to whoever shows, sorts or exports it. An "integer" has at most 53 bits, any other number is a
 * "number". Of the times, a "date" has no clock, a "timestamp" no zone and an "instant" has one; all are written the ISO way
 * as far as the engine does so. "spatial" values come as the bytes that the engine stores.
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
    /** As the engine writes it, with its length or precision: "numeric(10,2)". An execution plan is a "plan", and only its statement may stand beside it. */
    type: string;
    kind: ValueKind;
}

/** What a query gives, in memory. */
export interface QueryResult {
    columns: ResultColumn[];
    rows: Cell[][];
}

/** A part of a statement's text, in UTF-16 units from its start; `to` doesn't count. */
export interface Place {
    from: number;
    to: number;
}

export interface Message {
    severity: "info" | "warning" | "error";
    text: string;
    /** The server's own name for it: "42P01", "208", "ORA-00942". */
    code?: string;
    /** What the server adds, such as a hint; on lines of its own. */
    detail?: string;
    /** Where in the statement. */
    place?: Place;
}

export interface Statement {
    text: string;
    /** The rows that follow a `COPY ... FROM STDIN`, without the line that ends them. Those that come in their time wait for the server. */
    rows?: string | readonly Uint8Array[] | AsyncIterable<Uint8Array>;
    /** Values for the engine's own placeholders. The program's own queries use them, scripts don't. */
    parameters?: (string | number | null)[];
    /** Tells how the server did it, too, as a result of its own behind the others, where the engine can. */
    withPlan?: boolean;
    /** Of a statement with its plan: what it changes is taken back. */
    takenBack?: boolean;
    /** The next statement asks how many rows this one changed, so no question of our own may come between them. */
    isCountAsked?: boolean;
    /** Has no text: the session goes on in this database of its server. */
    database?: string;
}

export type TransactionState = "none" | "open" | "failed";

/** Takes what a statement gives, in the order in which it comes. */
export interface Sink {
    result(columns: ResultColumn[]): ResultSink;
    message(message: Message): void;
    /** How many rows the statement changed. */
    changed(rows: number): void;
}

export interface ResultSink {
    /**
     * Answers a promise when the rows come faster than they are used: then let the server rest until it settles. Rows that
     * are on their way already may still be added meanwhile.
     */
    add(row: Cell[]): Promise<void> | undefined;
    /** "cut off" when rows are missing: an error or a cancel came between. */
    end(state: "complete" | "cut off"): void;
}

export interface EngineSession {
    /** "PostgreSQL 18.4". */
    server: string;
    /** The server's own number for this session. */
    number: string;
    /**
     * Runs one statement and settles when the server is ready for the next: with false when this one failed or was
     * cancelled. What went wrong is told to the sink; it rejects only when the session itself is lost.
     */
    run(statement: Statement, sink: Sink): Promise<boolean>;
    /** Settles when the server has answered anything at all. It changes nothing that a statement could see. */
    ping(): Promise<void>;
    /** Asks the server to stop what it is doing. The run then ends by itself, or, where the engine can't, never. */
    cancel(): void;
    /** As the server told it last. */
    transaction(): TransactionState;
    /** The database or schema that names without one mean now; a script may have changed it. */
    database(): string | undefined;
    close(): Promise<void>;
}

/** `onLost` is called once when the server or the way to it is gone, with a sentence that says why. */
export type OpenSession = (target: Target, onLost: (why: string) => void) => Promise<EngineSession>;
