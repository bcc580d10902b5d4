export interface DatapumpJob {
    owner: string;
    name: string;
    operation: string;
    mode: string;
    state: string;
    /** 0 for the remains of an ended job. */
    attachedSessions: string;
}
