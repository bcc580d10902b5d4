// The messages between the back end and a session's process.
import type { Target } from "../connections/savedConnection.ts";
import type { Failure } from "../../desktop/requests.ts";
import type { Cell, Message, ResultColumn, Statement, TransactionState } from "./engineSession.ts";
import type { Entry, RowWindow, RunStatement } from "./requests.ts";

export type SessionOrder =
    | { do: "open"; target: Target }
    /** Runs a script. Each result goes to its own file in `folder`, named after the result's id. */
    | { do: "run"; run: number; statements: RunStatement[]; folder: string }
    /** Runs one statement and sends its rows to the back end, block by block as requested. */
    | { do: "query"; statement: Statement }
    /** Returns the plans of a statement without running it. */
    | { do: "explain"; text: string }
    /** Asks for one more block. */
    | { do: "more" }
    | { do: "cancel" }
    | { do: "close" };

/** The part of a session's state that may change with every statement. */
export interface SessionStanding {
    transaction: TransactionState;
    /** Rows changed but not committed; undefined if they can't be counted. */
    pendingRows: number | undefined;
    database: string | undefined;
    /** The server's own number for the session. */
    number: string;
}

export type SessionReport =
    | { is: "opened"; server: string; number: string; standing: SessionStanding }
    | { is: "refused"; failure: Failure }
    /** `wasIdle` is true if the server never received the statement that was about to run. */
    | { is: "lost"; why: string; wasIdle?: boolean }
    /** While a silent server is pinged, the next statement isn't sent. */
    | { is: "silence"; isOver: boolean }
    | { is: "statement"; index: number; changesStructure: boolean; standing: SessionStanding }
    | { is: "entry"; entry: Entry }
    /** `first` contains the next rows of the first window. */
    | { is: "rows"; id: string; rows: number; state: "arriving" | "complete" | "cut off"; ms: number; first?: RowWindow }
    | { is: "ran"; failed: boolean; standing: SessionStanding }
    | { is: "explained"; plans: string[]; messages: Message[]; standing: SessionStanding }
    | { is: "columns"; columns: ResultColumn[] }
    | { is: "block"; rows: Cell[][] }
    | { is: "told"; message: Message }
    | { is: "changed"; rows: number }
    | { is: "answered"; succeeded: boolean; standing: SessionStanding };
