/** An entry of the Agent's history, for a complete run or for one step. */
export interface HistoryEntry {
    id: number;
    /** 0 for the complete run. */
    step: number;
    name: string;
    /** One of `OUTCOME`. */
    outcome: number;
    /** By the server's clock: "2027-01-01T13:05:00". */
    started: string;
    /** In seconds. */
    took: number;
    message: string;
    /** The number of the server's message, if there is one. */
    code?: number;
}

export interface JobHistory {
    /** Newest first. */
    entries: HistoryEntry[];
    /** Whether older entries were left out. */
    isCut: boolean;
}
