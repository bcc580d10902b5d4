import type { AskRows } from "../catalogQuery.ts";

/** What a plan may ask of the table's server. */
export interface PlanServer {
    ask: AskRows;
    /** Counts rows as long as there is time for it. A failure is the server's: its words tell why values don't fit. */
    count(query: string): Promise<number | undefined>;
    /** Whether the caller takes care of everything around the table: views that use it have been dropped, and sequences get their types. */
    isOnlyTable?: boolean;
    /** Whether a sequence stays when its column gets its numbers from the table itself. Its name is written as the server does it. */
    keepsSequence?(sequence: string): boolean;
}
