export interface DatapumpJob {
    owner: string;
    name: string;
    operation: string;
    mode: string;
    state: string;
    /** None for what an ended job has left over. */
    attachedSessions: string;
}
