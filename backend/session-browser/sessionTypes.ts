import type { EngineId } from "../../language/engines.ts";

/** Servers use a session's number again: only with its beginning does it name the same one for ever. */
export interface SessionName {
    id: string;
    /** As the server writes it; empty where it doesn't tell. MySQL tells only its own start, after which it counts its sessions anew. */
    started: string;
}

/** A session as somebody saw it in the list and wants to end it, or its statement. */
export interface SeenSession extends SessionName {
    /** The beginning of what it was running then. Only that is cancelled, and no later statement. */
    statement?: string;
}

/** How the wait of a commit for a synchronous replica begins, whatever the server calls it. */
export const waitsForReplica = "a replica";

/** Why the session that gives the list can't be ended. */
export const readsList = "It reads this list.";

export interface ServerSession extends SessionName {
    user: string;
    program: string;
    host: string;
    database: string;
    /** "hidden" where the login may not know. */
    does: "runs" | "waits" | "sleeps" | "hidden";
    /** For how long (s) it has been doing that. */
    seconds?: number;
    /** How long its transaction has been open (s); missing without one. */
    transactionSeconds?: number;
    /** Rows that the transaction has changed, where the engine counts them. */
    changedRows?: number;
    /** What it waits for when that is no other session: "the disk (PAGEIOLATCH_SH)". */
    waitsFor?: string;
    /** The beginning of what it runs, or ran last. */
    statement: string;
    /** Why it can't be ended from here. */
    stays?: string;
    /** Whether Pelquin itself opened the session, for a tab or anything else. */
    isOurs?: boolean;
}

export interface SessionWait {
    waiting: string;
    blocking: string;
    /** "row of dbo.Stock"; empty where the server doesn't tell. */
    object: string;
    seconds?: number;
}

/** A right that the login lacks, and what it can't see without. */
export interface LackingRight {
    text: string;
    /** Whether it can't see either who waits for whom. */
    hidesWaits: boolean;
    /** Run by somebody who may. */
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
    /** The whole of what it runs, or ran last. */
    statement: string;
    locks: SessionLock[];
    /** Why there are no locks to be seen, or not all. */
    locksNote?: string;
}

/** "ending" is one that still takes back what it changed. */
export type Ended = { is: "ended" | "ending" | "gone" } | { is: "refused"; text: string; grant?: string };

export type BrowsedEngine = Extract<EngineId, "mssql" | "mysql" | "pgsql">;

/** What can be asked of another session besides its end. */
export const browsedEngines: Partial<Record<EngineId, { givesPlan: boolean; stopsStatement: boolean }>> = {
    mssql: { givesPlan: true, stopsStatement: false },
    mysql: { givesPlan: true, stopsStatement: true },
    pgsql: { givesPlan: false, stopsStatement: true },
} satisfies Record<BrowsedEngine, unknown>;
