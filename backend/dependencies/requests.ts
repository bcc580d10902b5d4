/*
 * Declares the request for a dependency graph and its channel.
 */
import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { DependencyGraph } from "./dependencyTypes.ts";

export interface DependencyRequests {
    /** Uses the latest known structure. */
    read: (connection: string, database: string | undefined) => Lasting<never, DependencyGraph>;
}

/**
 * `satisfies` checks the channels against the requests but keeps the literal type.
 */
export const DEPENDENCY_CHANNELS = { read: "dependencies:read" } as const satisfies Channels<DependencyRequests>;
