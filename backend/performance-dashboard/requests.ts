import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { FigureId, SeriesId } from "./figures.ts";

/** Milliseconds since 1970 by the server's clock, and the value. If a point is missing, the line has a gap. */
export type Point = [at: number, value: number];

/** Why a part of the page can't be shown. */
export interface Problem {
    text: string;
    /** The statement with which an administrator can fix it. */
    mend?: string;
}

/** A part of the page that may be unavailable. */
export type Topic = FigureId | "dearest" | "sizes";

export interface WatchedServer {
    /** "PostgreSQL 18.4". */
    name: string;
    /** In milliseconds since 1970, by the server's clock. */
    startedAt?: number;
    /** The maximum number of sessions. */
    mostSessions?: number;
}

/** The end of a statement's text if the server has only kept its beginning. */
export const cutMark = " …";

export interface DearStatement {
    id: string;
    /** With a placeholder for each value. May end with `cutMark`. */
    text: string;
    /** A text that can be explained, if the server stores one. */
    sample?: string;
    database?: string;
    runs: number;
    /** For all runs together, in milliseconds. */
    ms: number;
    rows: number;
    /** The statement's share of the time of all statements, from 0 to 1. */
    share: number;
}

/** The statements that took the most time since a given moment. */
export interface DearStatements {
    since: number;
    statements: DearStatement[];
}

export interface Size {
    bytes: number;
    /** The growth since `since`; missing if the size wasn't known then. */
    grown?: number;
}

export interface TableSize extends Size {
    database?: string;
    schema: string;
    name: string;
    /** The part of `bytes` that indexes take up. */
    indexBytes: number;
    /** The server's estimate. */
    rows: number;
}

export interface Sizes extends Size {
    at: number;
    /** When the earlier sizes were read. */
    since?: number;
    /** Undefined if the sizes are for all databases of the server. */
    database?: string;
    /** The largest tables, largest first. */
    tables: TableSize[];
}

/** Changes since the previous part. The first part contains everything that is known. */
export interface PerformanceNews {
    server?: WatchedServer;
    /** New points, in addition to those sent before. */
    points?: Partial<Record<SeriesId, Point[]>>;
    /** All current problems, which replace those sent before. */
    problems?: Partial<Record<Topic, Problem>>;
    /** Since the server's counters were last reset, and within the last hour. */
    dearest?: { everSince?: DearStatements; lately?: DearStatements };
    sizes?: Sizes;
    /** When the server was last read, by its own clock. */
    readAt?: number;
    /** Since when the server hasn't answered, by this computer's clock; 0 while it answers. */
    silentSince?: number;
}

export interface PerformanceRequests {
    /** Reads the server every five seconds until it is cancelled. Fails if the connection can't be opened or is lost. */
    watch: (connection: string) => Lasting<PerformanceNews>;
    /** Reads everything immediately, even what is usually read less often. */
    readAll: (connection: string) => void;
    /** The plan that the server has stored for a statement; undefined if it has none. */
    keptPlan: (connection: string, statement: string) => Lasting<never, string | undefined>;
}

export const PERFORMANCE_CHANNELS = {
    watch: "performance:watch",
    readAll: "performance:readAll",
    keptPlan: "performance:keptPlan",
} as const satisfies Channels<PerformanceRequests>;
