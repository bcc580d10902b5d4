import type { Channels, Lasting } from "../../desktop/requests.ts";

export interface CollectedDeadlocks {
    count: number;
    /** Whether there are older ones within the same time. */
    isCut: boolean;
    /** One XML document with all of them, the newest first. */
    report: string;
    /** How far back the server's notes go, in milliseconds since 1970. */
    since?: number;
}

export interface DeadlockCollectorRequests {
    /** Those of the last hours, or all that the server still knows. */
    collect: (connection: string, hours?: number) => Lasting<never, CollectedDeadlocks>;
}

export const DEADLOCK_COLLECTOR_CHANNELS = { collect: "deadlocks:collect" } as const satisfies Channels<DeadlockCollectorRequests>;
