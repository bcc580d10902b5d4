import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { PackedValues } from "./packedValues.ts";
import type { Message, ResultColumn, Statement, TransactionState } from "./engineSession.ts";

/** A statement of a script. The place of an error is counted from its start, since the script changes while a run lasts. */
export interface RunStatement extends Statement {
    /** How often it runs, one time after the other; once unless given. */
    times?: number;
    /** Whether the statements behind it run when it fails. After a cancel none does. */
    goesOn?: boolean;
    /** Is told in place of running anything. An error is a failure. */
    message?: Message;
}

/** What a run leaves, in the order in which it happened. `statement` counts from 0. */
export type Entry = { statement: number } & (
    | {
          kind: "result";
          id: string;
          engine: EngineId;
          columns: ResultColumn[];
          rows: number;
          state: "arriving" | "complete" | "cut off";
          /** From the statement's start to the last row. */
          ms: number;
      }
    | ({ kind: "message" } & Message)
    /** `keyword` names the statement: "UPDATE". */
    | { kind: "changed"; rows: number; ms: number; keyword?: string }
    /** The end of a statement that left nothing else. */
    | { kind: "done"; ms: number; keyword?: string }
);

/** A session without its entries: small, so it is always sent whole. */
export interface SessionState {
    /** The saved connection's id; null until one is chosen. */
    connection: string | null;
    database?: string;
    phase: "none" | "opening" | "idle" | "running" | "cancelling" | "lost";
    /** Why it is lost, or could not be opened. */
    why?: string;
    /** When it was lost, in milliseconds since 1970. */
    lostAt?: number;
    server?: string;
    /** What `termsOf` gave of the connection when the session was opened. */
    terms?: string;
    /** The server's own number for the session; that of its process for SQLite. */
    number?: string;
    transaction: TransactionState;
    /** Rows changed and not committed. */
    pendingRows?: number;
    run?: {
        number: number;
        statement: number;
        statements: number;
        /** In milliseconds since 1970. */ started: number;
        ms?: number;
        failed?: boolean;
    };
}

/** Entries from `from` on take the place of those that the window has. */
export interface SessionChange {
    owner: string;
    state: SessionState;
    from: number;
    entries: Entry[];
    /** Whether this is the last that is told of it: its tab was closed. */
    isForgotten?: true;
}

/** Long values are cut; `cut` tells which, by their places in the result, and how long they are. Binary values come as hexadecimal digits. */
export interface RowWindow {
    rows: (string | null)[][];
    cut: [row: number, column: number, length: number][];
}

/** NULLs come first, in a descending order last. */
export interface Order {
    column: number;
    descending?: boolean;
}

/** Texts are compared without regard to upper and lower case, numbers and times by what they mean. */
export interface Filter {
    /** Any column unless given. */
    column?: number;
    is: "null" | "equal" | "contained" | "less" | "more";
    value?: string;
    /** Keeps the rows that the filter would leave out. */
    not?: boolean;
}

/** A row that holds a text, and the columns in which it does. */
export interface FoundRow {
    row: number;
    columns: number[];
}

/** Cells to be copied, in this order. `to` doesn't count. */
export interface Selection {
    rows: { from: number; to: number }[];
    columns: number[];
}

/** "tabs" is what spreadsheets take from the clipboard. */
export type TextForm = "tabs" | "csv" | "json" | "sql";

/**
 * The back end owns each session, its run and its results, under the id of the tab that they belong to (the "owner"). The
 * window only watches: a reload finds the query running and its rows growing.
 */
export interface SessionRequests {
    /** Tells of every session, first as it is, then as it changes, until the window ends. Ending it ends no session. */
    watch: () => Lasting<SessionChange>;
    /** Opens a session, in place of a lost one, too. Nothing else ever opens one. With `onlyReads` it can change nothing. */
    connect: (owner: string, connection: string, database?: string, onlyReads?: boolean) => void;
    /** Answers when the run has begun; what comes of it is told by `watch`. With `goesOn` it joins the last run, whose results stay. */
    run: (owner: string, statements: RunStatement[], goesOn?: boolean) => void;
    /** Answers when the session is free again, or false after 2 s: then only `end` helps. */
    cancel: (owner: string) => boolean;
    /** Ends the session; with `forget` its results go, too. */
    end: (owner: string, forget: boolean) => void;
    rows: (result: string, first: number, count: number, firstColumn: number, lastColumn: number) => RowWindow;
    /** The whole value; bytes for a binary one. */
    value: (result: string, row: number, column: number) => string | Uint8Array | null;
    /** The whole values of a column from a row on: as many of `count` as fit into an answer, at least one if there is one. */
    column: (result: string, column: number, first: number, count: number) => PackedValues;
    /**
     * Orders and filters all rows that have arrived. Wherever a result's id is taken, the answer's `id` gives the rows so
     * arranged, until the result is arranged anew.
     */
    arrange: (result: string, order: Order[], filters: Filter[]) => Lasting<never, { id: string; rows: number }>;
    /** The nearest row with a text in any column, from a row on or back from it; that row counts. */
    find: (result: string, text: string, from: number, backwards: boolean) => Lasting<never, FoundRow | null>;
    /** Cells as text for the clipboard, in parts; answers how many rows they have. */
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
