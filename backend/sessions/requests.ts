import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { PackedValues } from "./packedValues.ts";
import type { Message, ResultColumn, Statement, TransactionState } from "./engineSession.ts";

/** A statement of a script. The position of an error is counted from the statement's start, since the script may be edited during a run. */
export interface RunStatement extends Statement {
    /** How many times the statement runs, one after the other; once by default. */
    times?: number;
    /** Whether the statements after this one still run if it fails. After a cancel, none does. */
    goesOn?: boolean;
    /** Whether everything that isn't committed is rolled back if this one fails. After a cancel, the user decides. */
    rollsBack?: boolean;
    /** Shown instead of running anything. An error counts as a failure. */
    message?: Message;
}

/** What a run has produced, in the order in which it happened. `statement` counts from 0. */
export type Entry = { statement: number } & (
    | {
          kind: "result";
          id: string;
          engine: EngineId;
          columns: ResultColumn[];
          rows: number;
          state: "arriving" | "complete" | "cut off";
          /** The time from the statement's start to the last row. */
          ms: number;
      }
    | ({ kind: "message" } & Message)
    /** `keyword` names the statement: "UPDATE". */
    | { kind: "changed"; rows: number; ms: number; keyword?: string }
    /** The end of a statement that produced nothing else. */
    | { kind: "done"; ms: number; keyword?: string }
);

/** A session without its entries. It is small, so it is always sent in full. */
export interface SessionState {
    /** The saved connection's id; null until one is chosen. */
    connection: string | null;
    database?: string;
    phase: "none" | "opening" | "idle" | "running" | "cancelling" | "lost";
    /** Why it is lost, or could not be opened. */
    why?: string;
    /** When it was lost, in milliseconds since 1970. Undefined after a crash of Pelquin, or if it could not be opened. */
    lostAt?: number;
    server?: string;
    /** The result of `termsOf` for the connection when the session was opened. */
    terms?: string;
    /** The server's own number for the session; for SQLite, the id of the session's process. */
    number?: string;
    transaction: TransactionState;
    /** Rows changed but not committed. */
    pendingRows?: number;
    run?: {
        number: number;
        /** The tab may have another connection by now. */
        connection: string;
        statement: number;
        statements: number;
        /** In milliseconds since 1970. */ started: number;
        ms?: number;
        failed?: boolean;
    };
}

/** The entries from `from` on replace those that the window has. */
export interface SessionChange {
    owner: string;
    state: SessionState;
    from: number;
    entries: Entry[];
    /** Whether this is the last message about the session, because its tab was closed. */
    isForgotten?: true;
}

/** Long values are cut; `cut` contains their positions in the result and their full lengths. Binary values are hexadecimal digits. */
export interface RowWindow {
    rows: (string | null)[][];
    cut: [row: number, column: number, length: number][];
}

/** NULLs come first; in descending order, last. */
export interface Order {
    column: number;
    descending?: boolean;
}

/** Texts are compared without regard to case, numbers and times by their value. */
export interface Filter {
    /** Any column by default. */
    column?: number;
    is: "null" | "equal" | "contained" | "less" | "more";
    value?: string;
    /** Inverts the filter. */
    not?: boolean;
}

/** A row that contains a text, and the columns where it was found. */
export interface FoundRow {
    row: number;
    columns: number[];
}

/** The cells to copy, in this order. `to` is exclusive. */
export interface Selection {
    rows: { from: number; to: number }[];
    columns: number[];
}

/** "tabs" is the format that spreadsheets accept from the clipboard. */
export type TextForm = "tabs" | "csv" | "json" | "sql";

/**
 * The back end owns each session, its run and its results, under the id of their tab (the "owner"). The window only watches: after a
 * reload, the query is still running and its rows are still growing.
 */
export interface SessionRequests {
    /** Reports every session, first in its current state, then each change, until the window ends. Ending the watch ends no session. */
    watch: () => Lasting<SessionChange>;
    /**
     * Opens a session, also in place of a lost one. A tab's session is never opened in any other way. With `onlyReads` it can't change
     * anything.
     */
    connect: (owner: string, connection: string, database?: string, onlyReads?: boolean) => void;
    /**
     * Returns when the run has started; `watch` reports its progress. With `goesOn`, the statements are added to the last run, whose
     * results stay.
     */
    run: (owner: string, statements: RunStatement[], goesOn?: boolean) => void;
    /** Returns true when the session is free again, or false after 2 s: then only `end` helps. */
    cancel: (owner: string) => boolean;
    /** Ends the session; with `forget`, its results are deleted too. */
    end: (owner: string, forget: boolean) => void;
    rows: (result: string, first: number, count: number, firstColumn: number, lastColumn: number) => RowWindow;
    /** Returns the complete value; bytes for a binary one. */
    value: (result: string, row: number, column: number) => string | Uint8Array | null;
    /**
     * Returns complete values of a column, starting at a row: as many of `count` as fit into an answer, and at least one if there is one.
     */
    column: (result: string, column: number, first: number, count: number) => PackedValues;
    /**
     * Sorts and filters all rows that have arrived. The returned `id` can be used wherever a result's id is expected and refers to the
     * arranged rows, until the result is arranged again.
     */
    arrange: (result: string, order: Order[], filters: Filter[]) => Lasting<never, { id: string; rows: number }>;
    /** Finds the nearest row that contains a text in any column, searching forwards or backwards from a row, which is included. */
    find: (result: string, text: string, from: number, backwards: boolean) => Lasting<never, FoundRow | null>;
    /** Sends cells as text for the clipboard, in parts, and returns the number of rows. */
    text: (result: string, selection: Selection, form: TextForm, withNames: boolean) => Lasting<string, number>;
}

export const SESSION_CHANNELS = {
    watch: "sessions:watch",
    connect: "sessions:connect",
    run: "sessions:run",
    cancel: "sessions:cancel",
    end: "sessions:end",
    rows: "sessions:rows",
    value: "sessions:value",
    column: "sessions:column",
    arrange: "sessions:arrange",
    find: "sessions:find",
    text: "sessions:text",
} as const satisfies Channels<SessionRequests>;
