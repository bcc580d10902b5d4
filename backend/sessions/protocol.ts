// What the back end and a session's process tell each other.
import type { Target } from "../connections/savedConnection.ts";
import type { Failure } from "../../desktop/requests.ts";
import type { Cell, Message, ResultColumn, Statement, TransactionState } from "./engineSession.ts";
import type { Entry, RowWindow, RunStatement } from "./requests.ts";

export type SessionOrder =
    | { do: "open"; target: Target }
    /** Runs a script; each result goes to a file of its own in `folder`, whose name is the result's id. */
    | { do: "run"; run: number; statements: RunStatement[]; folder: string }
    /** Runs one statement and gives its rows to the back end, in blocks that are asked for. */
    | { do: "query"; statement: Statement }
    /** Gives the plans of a statement that isn't run. */
    | { do: "explain"; text: string }
    /** One more block may come. */
    | { do: "more" }
    | { do: "cancel" }
    | { do: "close" };

/** What may change with every statement. */
export interface SessionStanding {
    transaction: TransactionState;
    /** Rows changed and not committed; nothing when they can't be counted. */
    pendingRows: number | undefined;
    database: string | undefined;
    /** The server's own number for the session. */
    number: string;
}

export type SessionReport =
    | { is: "opened"; server: string; number: string; standing: SessionStanding }
    | { is: "refused"; failure: Failure }
    /** `wasIdle` when the server knows nothing of the statement that was to run. */
    | { is: "lost"; why: string; wasIdle?: boolean }
    | { is: "statement"; index: number; changesStructure: boolean; standing: SessionStanding }
    | { is: "entry"; entry: Entry }
    /** `first` are the next rows of the first window. */
    | { is: "rows"; id: string; rows: number; state: "arriving" | "complete" | "cut off"; ms: number; first?: RowWindow }
    | { is: "ran"; failed: boolean; standing: SessionStanding }
    | { is: "explained"; plans: string[]; messages: Message[]; standing: SessionStanding }
    | { is: "columns"; columns: ResultColumn[] }
    | { is: "block"; rows: Cell[][] }
    | { is: "told"; message: Message }
    | { is: "changed"; rows: number }
    | { is: "answered"; succeeded: boolean; standing: SessionStanding };
