export interface OracleSession {
    sid: string;
    user: string;
    status: string;
    machine: string;
    program: string;
    /** How long it has been active, or idle. */
    seconds: string;
    /** The session that it waits for. */
    blockedBy: string;
}
