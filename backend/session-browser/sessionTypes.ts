import type { EngineId } from "../../language/engines.ts";

/** Servers reuse session numbers, so only the number and the start time together identify a session. */
export interface SessionName {
    id: string;
    /**
     * In the server's own format; empty if it doesn't say. For MySQL this is the server's own start, after which it starts counting
     * sessions from 1 again.
     */
    started: string;
}

/** A session as the user saw it in the list before ending it or cancelling its statement. */
export interface SeenSession extends SessionName {
    /** The beginning of the statement that was running then. Only that one is cancelled, never a later one. */
    statement?: string;
}

/** What a commit that waits for a synchronous replica is waiting for; the server's own name follows. */
export const waitsForReplica = "a replica";

/** Why the session that reads the list can't be ended. */
export const readsList = "It reads this list.";

export interface ServerSession extends SessionName {
    user: string;
    program: string;
    host: string;
    database: string;
    /** "hidden" if the login isn't allowed to see it. */
    does: "runs" | "waits" | "sleeps" | "hidden";
    /** How long (s) the session has been in that state. */
    seconds?: number;
    /** How long (s) its transaction has been open; missing without one. */
    transactionSeconds?: number;
    /** Rows that the transaction has changed, if the engine counts them. */
    changedRows?: number;
    /** What the session is waiting for if it isn't another session: "the disk (PAGEIOLATCH_SH)". */
    waitsFor?: string;
    /** The beginning of the running statement, or of the last one. */
    statement: string;
    /** Why the session can't be ended from here. */
    stays?: string;
    /** Whether Pelquin itself opened the session, for a tab or anything else. */
    isOurs?: boolean;
}

export interface SessionWait {
    waiting: string;
    blocking: string;
    /** "row of dbo.Stock"; empty if the server doesn't say. */
    object: string;
    seconds?: number;
}

/** A right that the login doesn't have, and what it can't see without it. */
export interface LackingRight {
    text: string;
    /** Whether it also hides who is waiting for whom. */
    hidesWaits: boolean;
    /** The statement that grants it, for someone who is allowed to run it. */
    grant: string;
}

export interface SessionList {
    sessions: ServerSession[];
    waits: SessionWait[];
    lacks?: LackingRight;
    /** By the server's clock, in milliseconds since 1970. */
    at: number;
}

export interface SessionLock {
    object: string;
    /** "2 rows, exclusive". */
    held: string;
    isWaiting: boolean;
}

export interface SessionDetails {
    /** The full text of the running statement, or of the last one. */
    statement: string;
    locks: SessionLock[];
    /** Why locks are missing, some or all. */
    locksNote?: string;
}

/** "ending" means that the session is still rolling back its changes. */
export type Ended = { is: "ended" | "ending" | "gone" } | { is: "refused"; text: string; grant?: string };

export type BrowsedEngine = Extract<EngineId, "mssql" | "mysql" | "pgsql">;

/** What else can be done with another session besides ending it. */
export const browsedEngines: Partial<Record<EngineId, { givesPlan: boolean; stopsStatement: boolean }>> = {
    mssql: { givesPlan: true, stopsStatement: false },
    mysql: { givesPlan: true, stopsStatement: true },
    pgsql: { givesPlan: false, stopsStatement: true },
} satisfies Record<BrowsedEngine, unknown>;
