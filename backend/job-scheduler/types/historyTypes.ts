/** What the Agent noted of a whole run or of one step. */
export interface HistoryEntry {
    id: number;
    /** 0 for the whole run. */
    step: number;
    name: string;
    /** How it ended (`OUTCOME`). */
    outcome: number;
    /** By the server's clock: "2027-01-01T13:05:00". */
    started: string;
    /** In seconds. */
    took: number;
    message: string;
    /** The number of the server's message, where there is one. */
    code?: number;
}

export interface JobHistory {
    /** The newest first. */
    entries: HistoryEntry[];
    /** Whether older ones were left out. */
    isCut: boolean;
}
