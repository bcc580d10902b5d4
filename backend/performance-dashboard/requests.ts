import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { FigureId, SeriesId } from "./figures.ts";

/** Milliseconds since 1970 by the server's clock, and the value. Where one is missing, the line has a gap. */
export type Point = [at: number, value: number];

/** Why a part of the page can't be shown. */
export interface Problem {
    text: string;
    /** The statement that an administrator mends it with. */
    mend?: string;
}

/** What a part of the page shows, or why it doesn't. */
export type Topic = FigureId | "dearest" | "sizes";

export interface WatchedServer {
    /** "PostgreSQL 18.4". */
    name: string;
    /** As points have it. */
    startedAt?: number;
    /** How many sessions it allows. */
    mostSessions?: number;
}

export interface DearStatement {
    id: string;
    /** With a sign in place of each value. */
    text: string;
    /** A text that can be explained, where the server keeps one. */
    sample?: string;
    database?: string;
    runs: number;
    /** Of all runs together, in milliseconds. */
    ms: number;
    rows: number;
    /** How much of the time of all statements it took, from 0 to 1. */
    share: number;
}

/** The statements that took most time since a moment. */
export interface DearStatements {
    since: number;
    statements: DearStatement[];
}

export interface Size {
    bytes: number;
    /** How much it had less at `since`; missing where it wasn't known then. */
    grown?: number;
}

export interface TableSize extends Size {
    database?: string;
    schema: string;
    name: string;
    /** Of its bytes. */
    indexBytes: number;
    /** As the server estimates them. */
    rows: number;
}

export interface Sizes extends Size {
    at: number;
    /** When the sizes were read that these are compared with. */
    since?: number;
    /** Nothing where it is all databases of the server. */
    database?: string;
    /** The largest ones, the largest first. */
    tables: TableSize[];
}

/** What is new since the part before. The first one has all that is known. */
export interface PerformanceNews {
    server?: WatchedServer;
    /** To be added to those that are there. */
    points?: Partial<Record<SeriesId, Point[]>>;
    /** All that there are now. */
    problems?: Partial<Record<Topic, Problem>>;
    /** Since the server began to count, and within the last hour. */
    dearest?: { everSince?: DearStatements; lately?: DearStatements };
    sizes?: Sizes;
    /** When the server was last asked, by its clock. */
    readAt?: number;
    /** Since when it has given no answer, by this computer's clock; 0 while it answers. */
    silentSince?: number;
}

export interface PerformanceRequests {
    /** Reads the server every five seconds for as long as it lasts. It fails when the connection can't be had or is lost. */
    watch: (connection: string) => Lasting<PerformanceNews>;
    /** Reads everything now, also what is read seldom. */
    readAll: (connection: string) => void;
    /** The plan that the server has kept of a statement; nothing where it keeps none. */
    keptPlan: (connection: string, statement: string) => Lasting<never, string | undefined>;
}

export const PERFORMANCE_CHANNELS = {
    watch: "performance:watch",
    readAll: "performance:readAll",
    keptPlan: "performance:keptPlan",
} as const satisfies Channels<PerformanceRequests>;
