import { create } from "zustand";
import type { SeriesId } from "../../backend/performance-dashboard/figures.ts";
import {
    PERFORMANCE_CHANNELS,
    type PerformanceNews,
    type PerformanceRequests,
    type Point,
} from "../../backend/performance-dashboard/requests.ts";
import { backend } from "../backend/index.ts";
import { outageAfter, type Outage } from "../backend/outages.ts";
import { onRedirected } from "../connections/connectionStore.ts";

export const performanceRequests = backend.client<PerformanceRequests>(PERFORMANCE_CHANNELS);

export interface SeenServer extends PerformanceNews {
    /** Why the server is no longer being read. */
    failure?: string;
    /** Since the first failure in a row. */
    outage?: Outage;
    /** How many times the connection has been retried, and whether a retry is running. */
    attempts?: number;
    isTrying?: boolean;
}

/** The known data of each server, by connection. It is kept when its tab is left. */
const useServers = create<{ servers: ReadonlyMap<string, SeenServer> }>(() => ({ servers: new Map() }));

const nothing: SeenServer = {};
const hour = 3_600_000;

export const useServer = (connection: string): SeenServer => useServers(({ servers }) => servers.get(connection) ?? nothing);

const change = (connection: string, next: (before: SeenServer) => SeenServer): void =>
    useServers.setState(({ servers }) => ({ servers: new Map(servers).set(connection, next(servers.get(connection) ?? nothing)) }));

// Otherwise, a paused page would continue to show the previous server's figures.
onRedirected((connection) =>
    useServers.setState(({ servers }) => ({ servers: new Map([...servers].filter(([id]) => id !== connection)) })),
);

function withPoints(before: PerformanceNews["points"] = {}, added: NonNullable<PerformanceNews["points"]>): PerformanceNews["points"] {
    const points = { ...before };
    for (const [series, line] of Object.entries(added) as [SeriesId, Point[]][]) {
        const latest = line.at(-1)![0];
        points[series] = [...(before[series] ?? []).filter(([at]) => at >= latest - hour), ...line];
    }
    return points;
}

/** Starts reading a server. The returned function stops it. */
export function followServer(connection: string): () => void {
    let isFirst = true;
    let isOver = false;
    const watching = performanceRequests.watch(connection).onPart(({ points = {}, ...news }) => {
        // The first part replaces everything, since the connection may now lead to another server.
        const isWhole = isFirst;
        isFirst = false;
        change(connection, ({ failure, outage, isTrying, ...before }) => ({
            ...(isWhole ? { failure, outage, isTrying, attempts: before.attempts } : before),
            ...news,
            points: isWhole ? points : withPoints(before.points, points),
        }));
    });
    watching.catch((error: Error) => {
        if (!isOver) {
            change(connection, (before) => ({
                ...before,
                failure: error.message,
                outage: outageAfter(error, before.outage),
                isTrying: false,
            }));
        }
    });
    return () => {
        isOver = true;
        watching.cancel();
    };
}

/** Reads everything immediately, and reconnects if the connection was lost. */
export function readServerNow(connection: string): void {
    const { failure, attempts = 0 } = useServers.getState().servers.get(connection) ?? nothing;
    if (failure !== undefined) {
        change(connection, (before) => ({ ...before, attempts: attempts + 1, isTrying: true }));
    } else {
        performanceRequests.readAll(connection).catch(() => {});
    }
}
