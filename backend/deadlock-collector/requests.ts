import type { Channels, Lasting } from "../../desktop/requests.ts";

export interface CollectedDeadlocks {
    count: number;
    /** Whether there are older deadlocks within the same period. */
    isCut: boolean;
    /** One XML document with all deadlocks, newest first. */
    report: string;
    /** How far back the server's records go, in milliseconds since 1970. */
    since?: number;
}

export interface DeadlockCollectorRequests {
    /** Collects the deadlocks of the last `hours`, or all that the server has recorded. */
    collect: (connection: string, hours?: number) => Lasting<never, CollectedDeadlocks>;
}

export const DEADLOCK_COLLECTOR_CHANNELS = { collect: "deadlocks:collect" } as const satisfies Channels<DeadlockCollectorRequests>;
