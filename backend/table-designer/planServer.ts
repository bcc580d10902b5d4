import type { AskRows } from "../catalogQuery.ts";

/** What a plan may ask the table's server. */
export interface PlanServer {
    ask: AskRows;
    /**
     * Counts rows while there is time for it, and returns undefined afterwards. Rejects with the server's error, which says why values
     * don't fit.
     */
    count(query: string): Promise<number | undefined>;
    /** Whether the caller handles everything around the table: views that use it have been dropped, and sequences get their types. */
    isOnlyTable?: boolean;
    /** Whether a sequence is kept when its column becomes an identity column. The name is written as the server does it. */
    keepsSequence?(sequence: string): boolean;
}
